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
  ['| a | b |\n|:-|\n| 1 | 2 | 3 |', '| a | b |\n|:-|---|\n| 1 | 2 \\| 3 |'],
  ['| a | b |\n|-|-|\n| c || d | e |\n| || | f |', '| a | b |\n|-|-|\n| c \\|\\| d | e |\n| \\|\\| | f |'],
  ['1. c\n| a |\n|-|-|\n| 1 | 2 ||', '1. c\n\n| a | |\n|-|-|\n| 1 | 2 ||'],
  ['x | $|y|$\n--- | ---\n$5 | $6\n', 'x | $\\vert{}y\\vert{}$\n--- | ---\n$5 | $6\n'],
  [
    'a | b\n--- | ---\n\\(|x|\\) | $\\|y\\|$\n',
    'a | b\n--- | ---\n\\(\\vert{}x\\vert{}\\) | $\\Vert{}y\\Vert{}$\n',
  ],
  [
    '##标题\n**Note: **This is **a**b **c** `**d **`, 2 ** 3 ** 4\n**End **',
    '## 标题\n**Note:** This is **a**b **c** `**d **`, 2 ** 3 ** 4\n**End** ',
  ],
  ['**Name**: **Ann**, **Age**: 5', '**Name**: **Ann**, **Age**: 5'],
  ['**takes the **goat** back** and **a **b** c**', '**takes the **goat** back** and **a **b** c**'],
  [
    'men**,** who~~,~~ из**-**за, **a**,**b**, `c**,**`, price**, d**',
    'men<strong>,</strong> who<s>,</s> из<strong>-</strong>за, **a**,**b**, `c**,**`, price**, d**',
  ],
  ['1. Mai:\n   - a\n1. Juli: b\n3. Juli', '1. Mai:\n   - a\n1) Juli: b\n3. Juli'],
  ['1. Mai 2027\n2. Mai 2027', '1. Mai 2027\n2. Mai 2027'],
  ['1. Mai 2027\n18.30 Uhr', '1\\. Mai 2027\n18.30 Uhr'],
  ['1. a\n2. b\n2. c\n4. d\n\n# e\n1. f', '1. a\n2. b\n2) c\n4. d\n\n# e\n1. f'],
  [
    '12. Mai 2027\n\nAnn Weber\n2. Vorsitzende\n\nVorstand\n1. Vorsitzender Bo\n2. Vorsitzende Ann',
    '12\\. Mai 2027\n\nAnn Weber\n2\\. Vorsitzende\n\nVorstand\n1. Vorsitzender Bo\n2. Vorsitzende Ann',
  ],
  [
    '# x\n1465. a\n1511. b\n1512. c\n\nx\n1465. a\n1511. b',
    '# x\n1465. a\n1511) b\n1512) c\n\nx\n1465. a\n1511. b',
  ],
  ['3. c\n   - x\n2. b\n1. a', '3. c\n   - x\n2) b\n1. a'],
  ['> 2. a\n> 5. b\n> 6. c\n\n1. d\n1. e\n1. f\n2. g', '> 2. a\n> 5) b\n> 6) c\n\n1. d\n1. e\n1. f\n2. g'],
  ['- ```math\n  a\n  ```\n\n`b`', '- $$\n  a\n  $$\n\n`b`'],
  [
    '[a](My plan.pdf) [b](https://c.d/e f) [c](see d) [e](f.md "g h")',
    '[a](<My plan.pdf>) [b](<https://c.d/e f>) [c](see d) [e](f.md "g h")',
  ],
  ['```\na|`b|c`\n-|-\n```', '```\na|`b|c`\n-|-\n```'],
])('reads %j as it is meant', (text, meant) => {
  expect(mendMarkdown(text)).toBe(meant)
})

it('takes a block for open while it is being written', () => {
  const part = '```md\n```sh\nx\n```\n\nDo'
  expect(mendMarkdown(part, { isGrowing: true })).toBe(`\`${part}`)
})
