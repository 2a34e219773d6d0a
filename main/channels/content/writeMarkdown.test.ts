import { expect, it } from 'vitest'

import { createMarkdownWriter, toSimpleMarkdown, toStandardMarkdown } from './writeMarkdown'

it.each([
  ['Hi <Name>,\n**Ann**', 'Hi <Name>,  \n**Ann**'],
  ['<b>See www.a.example</b> now', '**See www.a.example** now'],
  [
    '<table><tr><th>a</th><th>b</th></tr><tr><td>1</td><td><b>2</b></td></tr></table>',
    '```\na | b\n--|--\n1 | 2\n```',
  ],
  ['<div>10<sup>6</sup> and <i>more</i></div>', '10⁶ and *more*'],
  ['> one<br>two\n>\n> | a |\n> |---|\n> | 1 |', '> one\n> two\n>\n> ```\n> a\n> -\n> 1\n> ```'],
  ['| 名称 | 数 |\n|---|---|\n| a | 1 |', '```\n名称 | 数\n-----|---\na    | 1 \n```'],
  [
    '| Hall |\n|---|\n| [A](https://a.example/?q=(1)) |\n| https://b.example |',
    '```\nHall             \n-----------------\nA                \nhttps://b.example\n```\n[A](<https://a.example/?q=(1)>)',
  ],
  [
    '1. To do:\n   - [x] **a** [b]\n   - [ ] c[^1]\n\n![Map](https://a.example/b.png)\n\n[^1]: Or *d*.',
    '1. To do:\n   - ☑ **a** [b]\n   - ☐ c[1]\n\n[Map](https://a.example/b.png)\n\n[1] Or *d*.',
  ],
  [
    '<ruby>漢字<rt>かんじ</rt></ruby>と<ruby>字<rp>(</rp><rt>じ</rt><rp>)</rp></ruby>',
    '漢字(かんじ)と字(じ)',
  ],
  ['<div>\n<ruby>漢字<rt>かんじ</rt></ruby></div>', '漢字(かんじ)'],
  ['so $E_c=\\frac{1}{2}mv^2$, $5 and *$x$*', 'so `E_c=\\frac{1}{2}mv^2`, $5 and *x*'],
  [
    '| $\\|v\\|$ |\n|---|\n| $\\frac{a+b}{2}$ |',
    '```\n$\\Vert{}v\\Vert{}$\n-----------------\n$\\frac{a+b}{2}$  \n```',
  ],
  [
    'See [**Report**][1], [2] and [it](notes/a.md).\n\n[1]: https://a.example/b "B"\n[2]: https://c.example',
    'See [**Report**](<https://a.example/b>), [2](<https://c.example>) and it.',
  ],
  [
    '| a |\n|---|\n| <ol><li>b</li><li>**c**</li></ol> |\n\nSo:<ul><li>d</li></ul>e',
    '```\na        \n---------\n • b • c \n```\n\nSo:\n• d\ne',
  ],
  ['<div>\n  <b>\n    a\n  </b>\n</div>', 'a'],
  ['<ol><li>a<ul><li>b</li></ul></li>\n<li><b>c</b></li></ol>', '1. a\n   - b\n2. **c**'],
  ['[![CI](https://a.example/b.png)](https://a.example)\n\n<!-- c -->\n\nd', '[CI](https://a.example)\n\nd'],
  ['<div\nwithout an end', '<div\nwithout an end'],
])('writes %j for platforms that know little of it', (markdown, simple) => {
  expect(toSimpleMarkdown(markdown)).toBe(simple)
})

it.each([
  ['a *b* $|x|$ for $5\n\n$$\ny^2\n$$\n\n`$c$`', 'a *b* `|x|` for $5\n\n```\ny^2\n```\n\n`$c$`'],
  [
    '| a<br>b | H<sub>2</sub>O |\n|---|---|\n| $|x|$ | `c\\|d` |',
    '| a b | H₂O |\n|---|---|\n| `\\vert{}x\\vert{}` | `c\\|d` |',
  ],
  ['> [!TIP]\n> Press <kbd>A</kbd>[^1]\n\n[^1]: Or b.', '> **Tip**\n> Press A[1]\n\n[1] Or b.'],
])('writes %j for platforms that have tables', (markdown, standard) => {
  expect(toStandardMarkdown(markdown)).toBe(standard)
})

it('writes a text without any marks for platforms that know none', () => {
  const same = (text: string) => text
  const toPlainText = createMarkdownWriter({
    isPlain: true,
    escapeText: same,
    escapeCode: same,
    link: (text, url) => `${text} (${url})`,
    escapeUrl: same,
    quote: '> ',
    hasLanguages: false,
  })
  expect(toPlainText('## A **b**\n\n`c` and [d](https://e.example), $\\frac{1}{2}$\n\n```js\nf()\n```')).toBe(
    'A b\n\nc and d (https://e.example), $\\frac{1}{2}$\n\nf()',
  )
  expect(toPlainText('Now:\n\n2. a\n1. b\n\nc')).toBe('Now:\n\n2. a\n1. b\n\nc')
})
