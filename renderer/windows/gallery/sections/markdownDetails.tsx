import { ChatMarkdown } from '@renderer/components/message/markdown/ChatMarkdown'

import { Example, type GallerySection } from '../section'

const answer = `1. Install it:

   \`\`\`sh
   npm install --save-exact a-package-with-a-long-name another-package-with-a-long-name and-one-more-of-them
   \`\`\`

2. Look at the picture: ![The screen after the first start](https://example.com/first-start.png)

3. A step with

   > a quote in it.

| Region | January | February | March | April | May | June | July | August | September | October |
| --- | --: | --: | --: | --: | --: | --: | --: | --: | --: | --: |
| North | 120,400 | 118,200 | 131,900 | 140,100 | 152,700 | 160,300 | 158,800 | 149,000 | 139,500 | 128,600 |
| South, with the islands and everything that lies beyond them | 98,000 | 97,100 | 99,900 | 104,000 | 110,200 | 119,700 | 121,000 | 117,400 | 108,300 | 101,100 |

> [!WARNING]
> This can't be undone.

<details open>
<summary>Why so careful?</summary>

Because \`rm -rf\` doesn't ask.
</details>

A formula that is wrong, $\\frac{a}{$, shows its source. An address that is long: https://example.com/a/very/long/address/that/does/not/end/for/quite/a/while/and/then/some/more/of/it

# One
## Two
### Three
#### Four
##### Five
`

const Examples = () => (
  <Example title="Boxes, wide things and nested things" className="block text-base">
    <ChatMarkdown block={{ id: 'details', status: 'success', content: answer }} />
  </Example>
)

export default { title: 'Markdown in detail', group: 'Content', Examples } satisfies GallerySection
