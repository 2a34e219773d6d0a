import { expect, it } from 'vitest'

import { mendMarkdown } from './mendMarkdown'

it.each([
  [
    '```markdown\n# Tool\n```bash\nnpm i\n```\n\n| a |\n```\n\nDone.',
    '````markdown\n# Tool\n```bash\nnpm i\n```\n\n| a |\n````\n\nDone.',
  ],
  // By the letter: nothing would close the outer one.
  ['```md\n```sh\nx\n```\n\nDone.', '```md\n```sh\nx\n```\n\nDone.'],
  ['```md\n# a\n```\n\n```js\nb\n```', '```md\n# a\n```\n\n```js\nb\n```'],
  ['```sh\n```md\n```\n\nb', '```sh\n```md\n```\n\nb'],
  [
    '| a | b |\n|-|-|\n| $P(A|B)$ | `c|d` |\n\n$e|f$',
    '| a | b |\n|-|-|\n| $P(A\\vert{}B)$ | `c\\|d` |\n\n$e|f$',
  ],
  [
    '| a | b |\n|-|-|\n| \\(|x|\\) | $\\|y\\|$ |\n| $5 | $6 |',
    '| a | b |\n|-|-|\n| \\(\\vert{}x\\vert{}\\) | $\\Vert{}y\\Vert{}$ |\n| $5 | $6 |',
  ],
  ['- > 30: a\n- >= $5: b\n- > c\n> 5: d', '- \\> 30: a\n- \\>= $5: b\n- > c\n> 5: d'],
  [
    '##标题\n**Note: **This is **a**b **c** `**d **`, 2 ** 3 ** 4\n**End **',
    '## 标题\n**Note:** This is **a**b **c** `**d **`, 2 ** 3 ** 4\n**End** ',
  ],
  ['**Name**: **Ann**, **Age**: 5', '**Name**: **Ann**, **Age**: 5'],
  ['**takes the **goat** back** and **a **b** c**', '**takes the **goat** back** and **a **b** c**'],
  ['```\na|`b|c`\n-|-\n```', '```\na|`b|c`\n-|-\n```'],
])('reads %j as it is meant', (text, meant) => {
  expect(mendMarkdown(text)).toBe(meant)
})

it('takes a block for open while it is being written', () => {
  const part = '```md\n```sh\nx\n```\n\nDo'
  expect(mendMarkdown(part, { isGrowing: true })).toBe(`\`${part}`)
})
