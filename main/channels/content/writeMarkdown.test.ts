import { expect, it } from 'vitest'

import { toSimpleMarkdown } from './writeMarkdown'

it.each([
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
  ['<div\nwithout an end', '<div  \nwithout an end'],
])('writes %j for platforms that know little of it', (markdown, simple) => {
  expect(toSimpleMarkdown(markdown)).toBe(simple)
})
