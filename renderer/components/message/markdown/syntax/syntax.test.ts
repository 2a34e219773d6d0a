import type { Nodes } from 'mdast'
import { remarkGfm } from '@shared/markdown/remarkGfm'
import { unified } from 'unified'
import { expect, it } from 'vitest'

import { PassageReader } from '../tree/PassageReader'
import { withChatPlugins } from './plugins'

/** The tree as text: formulas in <>, bold words in **, struck ones in -. */
const outline = (node: Nodes): string => {
  if (node.type === 'inlineMath' || node.type === 'math') return `<${node.value}>`
  if (node.type === 'html') return `[${node.value}]`
  if ('value' in node) return node.value
  const inner = 'children' in node ? node.children.map(outline).join('') : ''
  if (node.type === 'delete') return `-${inner}-`
  return node.type === 'strong' ? `**${inner}**` : node.type === 'link' ? `(${inner})` : inner
}

function read(text: string, singleDollarMath = true): string {
  const plugins = [remarkGfm, ...withChatPlugins({ singleDollarMath })]
  const trees = new PassageReader(plugins).read(text).map(({ tree }) => tree)
  return trees.map((tree) => outline(unified().use(plugins).runSync(tree))).join('')
}

it.each([
  ['costs $5 and $10', 'costs $5 and $10'],
  ['costs $5, or $x$ dollars', 'costs $5, or <x> dollars'],
  ['$x$, $ y $ and $$z$$', '<x>, <y> and <z>'],
  ['from $100-$200', 'from $100-$200'],
  ['\\$x$ and $a\\$', '$x$ and $a$'],
  ['**重要（注意）**的', '**重要（注意）**的'],
  ['**“引用”**说 **a** b', '**“引用”**说 **a** b'],
  ['5 ** 3 ** 1', '5 ** 3 ** 1'],
  ['价格 5~10 元，时间 3~4 天, H~2~O, ~~no~~', '价格 5~10 元，时间 3~4 天, H~2~O, -no-'],
  ['press <Enter>, run it with <your-name>', 'press <Enter>, run it with <your-name>'],
  ['Map<String, List<Integer>> and Set<A>', 'Map<String, List<Integer>> and Set<A>'],
  ['<Component prop={x}>a</Component> <title> <path>', '<Component prop={x}>a</Component> <title> <path>'],
  ['<your-name>\n\nx', '<your-name>x'],
  ['a<br>b <B>c</B> <svg><path d="m"/></svg>', 'a[<br>]b [<B>]c[</B>] [<svg>][<path d="m"/>][</svg>]'],
  ['<div>\n*a*\n</div>', '[<div>\n*a*\n</div>]'],
  ['见 https://a.b/c，后面', '见 (https://a.b/c)，后面'],
])('reads %j as %j', (text, result) => {
  expect(read(text)).toBe(result)
})

it('leaves single dollars alone where the user wants that', () => {
  expect(read('$x$, $$y$$ and $$$z$$$', false)).toBe('$x$, <y> and <z>')
})
