import { expect, it } from 'vitest'

import { htmlToMarkdown } from './htmlToMarkdown'

it.each([
  ['<span> 5 May<br></span><span><b>Present:</b> Ann</span>', '5 May  \n**Present:** Ann'],
  [
    '<p><b>Straf</b>t&shy;at und Haus<i>tür</i>, <b><i>Dampf</i>schiff</b></p>',
    'Straftat und Haustür, **Dampfschiff**',
  ],
  ['<p><b>Bold</b>, <i>slanted</i> (<b>both</b>)</p>', '**Bold**, *slanted* (**both**)'],
  ['<p>Name: ____ We ___ here, they ___.</p>', 'Name: ____ We ___ here, they ___.'],
  ['<p>INV_2024__001, _x_ and 5 * 3</p>', 'INV_2024__001, \\_x\\_ and 5 * 3'],
  ['<p>https://host.test/a_b_/[c]*</p>', 'https://host.test/a_b_/[c]*'],
  [
    '<p>$\\frac{a_1}{b}$ for $5 a_ or $6, $$[x] \\\\ y$$</p>',
    '$\\frac{a_1}{b}$ for $5 a\\_ or $6, $$[x] \\\\ y$$',
  ],
  ['<h2>1. Term</h2><p>1. On [date], see [1](2)</p>', '## 1. Term\n\n1. On [date], see \\[1\\](2)'],
  ['<p>1. One</p><p>2. Two</p><p>5. Five</p>', '1. One\n\n2. Two\n\n5\\. Five'],
  [
    '<table><tr><th>a</th><th>b</th></tr><tr></tr><tr><td>1|2</td><td></td></tr></table>',
    '| a | b | \n|---|---|\n| 1\\|2 |  |',
  ],
  [
    '<table><tr><td colspan=2>a</td><td rowspan=2>b</td></tr><tr><td>c</td><td>d</td></tr><tr><td rowspan=2>e</td></tr><tr><td>f</td></tr></table>',
    '| a |  | b | \n|---|---|---|\n| c | d | \n| e | \n|  | f |',
  ],
  [
    '<table><tr><td><p>Hi</p><table><tr><td>a</td><td><table><tr><td>b</td><td>c</td></tr></table></td></tr></table></td></tr></table>',
    'Hi\n\n| a | b c | \n|---|---|',
  ],
  ['<p>10<sup>-6</sup>, 1<sup>st</sup>, <s>9 €</s> C:\\Temp</p>', '10⁻⁶, 1st, ~~9 €~~ C:\\Temp'],
  ['<ul><li><input type="checkbox" checked> Milk</li></ul>', '-   [x] Milk'],
])('writes %s as %j', (html, markdown) => {
  expect(htmlToMarkdown(html)).toBe(markdown)
})
