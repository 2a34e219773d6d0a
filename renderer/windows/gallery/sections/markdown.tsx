import { ChatMarkdown } from '@renderer/components/message/markdown/ChatMarkdown'

import { Example, type GallerySection } from '../section'

const answer = `Backups are **copies that you can get back**. A copy that nobody has ever restored is a hope, not a backup; so the first rule is to try it once, on a quiet day, with a file you can afford to lose.

## What to keep

1. Your notes and conversations, because nobody else has them.
2. Settings and keys:
   - the file \`settings.json\`,
   - the folder of certificates.
3. Nothing that can be downloaded again.

> [!TIP]
> Keep one copy in another building. A fire takes the shelf *and* the drive on it.

### How often

| Kind of data | Every | Kept for | Size |
| :-- | :-- | :-- | --: |
| Notes | hour | 30 days | 12 MB |
| Photos | week | for ever | 48 GB |
| Mail | day | 90 days | 3 GB |

With $n$ copies that fail independently with probability $p$, all of them fail with

$$P = \\prod_{i=1}^{n} p_i = p^n \\qquad\\text{so}\\qquad n \\ge \\frac{\\ln P}{\\ln p}$$

Three copies at \\(p = 0.02\\) cost about $15 a month and leave $P = 8 \\cdot 10^{-6}$.

\`\`\`ts
/** Keeps the newest backups. */
export async function prune(folder: string, keep = 3): Promise<string[]> {
  const old = (await list(folder)).toSorted().slice(0, -keep)
  for (const name of old) await remove(\`\${folder}/\${name}\`)
  return old // what is gone
}
\`\`\`

- [x] Choose a drive
- [ ] Restore one file

> “Two is one and one is none.”

More in the [handbook](https://example.com/backups)[^1], or press <kbd>F1</kbd>. ~~Tapes are dead.~~

---

#### 中文也一样

**重要（请注意）**的是先试一次。

[^1]: Chapter 4, which is short.
`

function Examples() {
  return (
    <Example title="An answer" className="block text-base">
      <ChatMarkdown block={{ id: 'answer', status: 'success', content: answer }} />
    </Example>
  )
}

export default { title: 'Markdown', group: 'Content', Examples } satisfies GallerySection
