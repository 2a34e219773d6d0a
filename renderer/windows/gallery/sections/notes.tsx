import { RichEditor } from '@renderer/components/rich-editor'

import type { GallerySection } from '../section'

const NOTE = `---
tags: [plan, garden]
due: 2027-03-01
done: false
---

# The garden

A *first* look at **all** that a note can be, with \`code\`, a [link](https://example.com), a formula $a^2+b^2=c^2$ and <kbd>Ctrl</kbd>.

## To do

- [x] Dig
- [ ] Sow
  - [ ] Carrots
  - [ ] Beans

1. Water
2. Wait

> A garden requires patient labour and attention.

| Bed | Plants | Metres |
| :-- | :-- | --: |
| North | Beans | 4 |
| South | Tomatoes | 6 |

### The pump

\`\`\`ts
const litres = (metres: number): number => metres * 12 // a day
\`\`\`

$$
\\int_0^1 x^2\\,dx = \\frac{1}{3}
$$

<details><summary>HTML</summary>stays source</details>

---

The end.
`

export default {
  title: 'Note editor',
  group: 'Content',
  Examples: () => (
    <div className="h-[46rem] w-full rounded-lg border border-border">
      <RichEditor initialText={NOTE} placeholder="Write, or press /" isOutlineShown isFullWidth />
    </div>
  ),
} satisfies GallerySection
