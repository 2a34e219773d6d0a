import { expect, it } from 'vitest'

import { htmlToMarkdown } from './htmlToMarkdown'

it.each([
  [
    '<p><b>Straf</b>tat und Haus<i>tür</i>, <b><i>Dampf</i>schiff</b></p>',
    'Straftat und Haustür, **Dampfschiff**',
  ],
  ['<p><b>Bold</b>, <i>slanted</i> (<b>both</b>)</p>', '**Bold**, _slanted_ (**both**)'],
  ['<p>INV_2024__001, _x_ and 5 * 3</p>', 'INV_2024__001, \\_x\\_ and 5 \\* 3'],
  ['<p>https://host.test/a_b_/[c]*</p>', 'https://host.test/a_b_/[c]*'],
  [
    '<table><tr><th>a</th><th>b</th></tr><tr><td>1|2</td><td></td></tr></table>',
    '| a | b | \n|---|---|\n| 1\\|2 |  |',
  ],
])('writes %s as %j', (html, markdown) => {
  expect(htmlToMarkdown(html)).toBe(markdown)
})
