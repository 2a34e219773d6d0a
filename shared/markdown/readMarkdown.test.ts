import type { List, Nodes } from 'mdast'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { expect, it } from 'vitest'

import { processLatexBrackets } from './latexBrackets'
import { writeAnswer } from './keepLines'
import { markdownSyntax, readAnswer, readMarkdown } from './readMarkdown'
import { numbersOf } from './remarkAnswer'
import { toStandardBold } from './standardBold'
import { toPlainMarkdown } from './toPlainMarkdown'
import { withPlainWords } from './withoutHtml'

/** The tree as text: formulas in <>, bold words in **, struck ones in -, links in (). */
const outline = (node: Nodes): string => {
  if (node.type === 'inlineMath' || node.type === 'math') return `<${node.value}>`
  if (node.type === 'html') return `[${node.value}]`
  if (node.type === 'break') return '/'
  if ('value' in node) return node.value
  const inner = 'children' in node ? node.children.map(outline).join('') : ''
  if (node.type === 'delete') return `-${inner}-`
  return node.type === 'strong' ? `**${inner}**` : node.type === 'link' ? `(${inner})` : inner
}

it.each([
  ['costs $5 and $10', 'costs $5 and $10'],
  ['5 $ ou 10 $, 5\u00A0$, 10\u202F$', '5 $ ou 10 $, 5\u00A0$, 10\u202F$'],
  ['für 5 $x$, $ y $', 'für 5 <x>, <y>'],
  ['半径为$ r $，面积$ 2\\pi r $，$ 0 < x < 1 $时$x=2 $', '半径为<r>，面积<2\\pi r>，<0 < x < 1>时<x=2 >'],
  [
    '连结$ MC$，得$\\frac12 $。$x = 5; $y = 6, $5 and $10',
    '连结< MC>，得<\\frac12 >。$x = 5; $y = 6, $5 and $10',
  ],
  ['$E_c = $ ___ J, $a = $b + $c, $5 = $ 6', '<E_c = > ___ J, $a = $b + $c, $5 = $ 6'],
  ['costs $5, or $x$ dollars', 'costs $5, or <x> dollars'],
  ['$x$, $ y $ and $$z$$', '<x>, <y> and <z>'],
  ['R$50 ou R$65, R$ 1.200 e US$9 $x$', 'R$50 ou R$65, R$ 1.200 e US$9 <x>'],
  ['With $ x $ from $ 50 to $ 60 or $ 1,200', 'With <x> from $ 50 to $ 60 or $ 1,200'],
  [
    'custa $50 (cerca de R$ 250), raio $R$ 3, $2 \\pi R$ 3',
    'custa $50 (cerca de R$ 250), raio <R> 3, <2 \\pi R> 3',
  ],
  ['from $100-$200, 3$\\times$4 m', 'from $100-$200, 3<\\times>4 m'],
  ['100$, 200$, 5 US-$, 6 US-$, 5$US ou 6$US', '100$, 200$, 5 US-$, 6 US-$, 5$US ou 6$US'],
  ['U$S 5 o U$S 6, $5/month or $6/year ($x$)', 'U$S 5 o U$S 6, $5/month or $6/year (<x>)'],
  ['df$a and df$b, ${a}-${b}, $A1*$B1, $a$-$b$', 'df$a and df$b, ${a}-${b}, $A1*$B1, <a>-<b>'],
  ['in $ and $x$, $HOME/$USER, the $ sign, the $ key', 'in $ and <x>, $HOME/$USER, the $ sign, the $ key'],
  ['Luigi ($$) and Tour ($$), $$$ is dear, $$$ cheap', 'Luigi ($$) and Tour ($$), $$$ is dear, $$$ cheap'],
  ['$$ – moderate\n\n$$x$$', '$$ – moderate<x>'],
  ['So\n\n$$\\int x\n+ y', 'So<\\int x\n+ y>'],
  ['\\$x$ and $a\\$', '$x$ and $a$'],
  ['**重要（注意）**的', '**重要（注意）**的'],
  ['**Name:**Ann, see:**b** c, *a:**b** c*, f(x)**n', '**Name:**Ann, see:**b** c, a:**b** c, f(x)**n'],
  ['**“引用”**说 **a** b', '**“引用”**说 **a** b'],
  ['**Tip:**🔥 hot ☀️**"Sun"**🍓, *so*🔥**b**', '**Tip:**🔥 hot ☀️**"Sun"**🍓, so🔥**b**'],
  ['~~删除。~~后面，原价~~￥199~~现价', '-删除。-后面，原价-￥199-现价'],
  ['价格为$5到$10美元。公式：$E=mc^2$，$5$，$2x$', '价格为$5到$10美元。公式：<E=mc^2>，<5>，<2x>'],
  ['> 路漫漫其修远兮，\n> 吾将\n> 上下 a\n> 서울은\n> 수도', '路漫漫其修远兮，吾将上下 a\n서울은\n수도'],
  ['5 ** 3 ** 1', '5 ** 3 ** 1'],
  ['12*8*10 mm, 2**3 < 3**2, (140-a)*w*0.85/(72*c)', '12*8*10 mm, 2**3 < 3**2, (140-a)*w*0.85/(72*c)'],
  ['Date: __/__/____ (___) a (___) b', 'Date: __/__/____ (___) a (___) b'],
  ['x=___, **___** y=___. __Sum:__ ___.', 'x=___, **___** y=___. **Sum:** ___.'],
  ['**5**, *2*, **3*4**', '**5**, 2, **3*4**'],
  ['价格 5~10 元，时间 3~4 天, H~2~O, ~~no~~', '价格 5~10 元，时间 3~4 天, H~2~O, -no-'],
  ['press <Enter>, run it with <your-name>', 'press <Enter>, run it with <your-name>'],
  ['Map<String, List<Integer>> and Set<A>', 'Map<String, List<Integer>> and Set<A>'],
  ['<Component prop={x}>a</Component> <title> <path>', '<Component prop={x}>a</Component> <title> <path>'],
  ['if a<b and c>d, x<a or y>b, <p >', 'if a<b and c>d, x<a or y>b, [<p >]'],
  ['<b x="1">a</b><a href="b">', '[<b x="1">]a[</b>][<a href="b">]'],
  ['<your-name>\n\nx', '<your-name>x'],
  ['a<br>b <u>c</u> <svg><path d="m"/></svg>', 'a/b c [<svg>][<path d="m"/>][</svg>]'],
  ['<strong>Name:</strong>Ann <B><i>a</i> <s>b</B></s>', '**Name:**Ann **a [<s>]b**[</s>]'],
  ['<div>\n*a*\n</div>', '[<div>\n*a*\n</div>]'],
  ['$\\$1{,}000$, $3 \\times \\$5$ and $a\\\\$', '<\\$1{,}000>, <3 \\times \\$5> and <a\\\\>'],
  ['a|b\n-|-\n`c\\|d`|$\\|v\\|$', 'abc|d<|v|>'],
  ['see <https://example.com/a> or <mailto:a@b.c>', 'see (https://example.com/a) or (mailto:a@b.c)'],
  ['见https://a.b/c?d=e.，**后面** www.a.b（*c*）', '见(https://a.b/c?d=e).，**后面** (www.a.b)（c）'],
  [
    '**http://a.b/(c)**：(https://a.b)。[https://a.b，c](d)',
    '**(http://a.b/(c))**：((https://a.b))。(https://a.b，c)',
  ],
  ['见 https://a.b/c，后面', '见 (https://a.b/c)，后面'],
])('reads %j as %j', (text, result) => {
  expect(outline(readMarkdown(text))).toBe(result)
})

it.each([
  ['Regards,\nAnn\n**Sales**\ntel. 5', 'Regards,/Ann/**Sales**/tel. 5'],
  ['三月\t\t\n四月\t\n五月 \n六月', '三月/四月/五月/六月'],
  ['> [!NOTE]\n> a\n> b', '**Note**a/b'],
  ['- < 18: a\n- > $30: b\n- > c\n- >= 5: d\n- > "5 e"', '< 18: a> $30: bc>= 5: d"5 e"'],
  ['# a\nb<br>\nc  \nd\\\ne\n\nf', 'ab/c/d/ef'],
  ['- a\n- b\n  c\n\nd\n---', 'ab/cd'],
  ['```\na\nb\n```\nc `d\ne` f', 'a\nbc d\ne f'],
  ['$$\na\nb\n$$\nc $d\n/ e$\n$$f$$\ng', '<a\nb>c <d\n/ e>\n<f>\ng'],
  ['Ann\n<a@b.c>\n1998. c\n[1]: d', 'Ann/(a@b.c)/1998. c/[1]: d'],
  ['$ = low\n$$ = fair\n$$$ = high\n\n- $$ Bar\n- $$ Pub', '$ = low/$$ = fair/$$$ = high$$ Bar$$ Pub'],
  ['$a$,\n**$b$**\nUS$5\nUS$ 6', '<a>,/**<b>**/US$5/US$ 6'],
  ['a*b + c*d, V = (a+b)*c, the *n*th *d e*f', 'a*b + c*d, V = (a+b)*c, the nth d ef'],
  ['*Nature*, *9*(2), **5*h** = (*e f*)', 'Nature, 9(2), **5*h** = (e f)'],
  ['https://a.test/?q=5*3', '(https://a.test/?q=5*3)'],
])('begins a new line where a model did: %j is %j', (text, result) => {
  expect(outline(readAnswer(text))).toBe(result)
})

it.each([
  ['Title\n===\na', ['heading', 'paragraph']],
  ['Enjoy!\n---\na', ['paragraph', 'thematicBreak', 'paragraph']],
  ['Regards\nAnn\n---', ['paragraph', 'thematicBreak']],
])('takes the lines of %j as they are meant', (text, types) => {
  expect(readAnswer(text).children.map(({ type }) => type)).toEqual(types)
})

it.each([
  ['3. a\n2. b\n1. c', [3, 2, 1], '3. a\n2) b\n1. c'],
  ['4. a\n2. b\n   - x\n3. c\n5. d', [4, 2, 3, 5], '4. a\n2) b\n   - x\n3) c\n5. d'],
  ['1. a\n1. b\n1. c', [1, 2, 3], '1. a\n1. b\n1. c'],
])('keeps the numbers of %j', (text, numbers, written) => {
  expect(numbersOf(readAnswer(text).children[0] as List)).toEqual(numbers)
  expect(writeAnswer(text)).toBe(written)
})

it('writes an answer for programs that read by the letter', () => {
  expect(writeAnswer('Hi <Name>,\na<br>\nb $x$\n$$y$$\nc\n---\n```\nd\ne\n```')).toBe(
    'Hi \\<Name>,  \na<br>\nb $x$\n$$y$$\nc\n\n---\n```\nd\ne\n```',
  )
})

it('leaves single dollars alone where the user wants that', () => {
  const reader = unified()
    .use(remarkParse)
    .use(markdownSyntax({ singleDollarMath: false }))
  expect(outline(reader.parse('$x$, $$y$$ and $$$z$$$'))).toBe('$x$, <y> and <z>')
})

it.each([
  ['one \\(x\\) two \\[y\\]', 'one $x$ two $$y$$'],
  ['`\\(x\\)` and \\(y\\)', '`\\(x\\)` and $y$'],
  ['``a ` \\(x\\)`` \\(y\\)', '``a ` \\(x\\)`` $y$'],
  ['\\( x\\ \\) \\( \\)', '$x\\ $ \\( \\)'],
  // A backslash before the delimiter takes it, two take each other.
  ['\\\\(x\\\\) \\\\\\(y\\)', '\\\\(x\\\\) \\\\$y$'],
  ['\\[a \\[b\\] c\\]', '$$a \\[b\\] c$$'],
  ['\\[\\text{if \\(a\\)}\\] \\(b\\)', '$$\\text{if \\(a\\)}$$ $b$'],
  ['\\[ open \\(z\\)', '\\[ open $z$'],
  ['[\\(a\\) `c`](to/\\(b\\)) \\(c\\)', '[\\(a\\) `c`](to/\\(b\\)) $c$'],
  // An answer that breaks off within code.
  ['\\(a\\)\n```js\nf(\\(x\\))', '$a$\n```js\nf(\\(x\\))'],
  ['- ```js\n  \\(x\\)\n  ```\n  \\(y\\)', '- ```js\n  \\(x\\)\n  ```\n  $y$'],
  ['~~~\n```\n\\(x\\)\n~~~\n\\(y\\)', '~~~\n```\n\\(x\\)\n~~~\n$y$'],
  ['$$a\n+ b$$ so\n\nc', '$$a + b$$ so\n\nc'],
  ['> \\[a % b\n> = c\\]', '> $$a = c$$'],
  ['$$\na\n$$\n$$ b $$', '$$\na\n$$\n$$ b $$'],
  ['So\n\\begin{align}\na \\\\\nb\n\\end{align}\nand', 'So\n$$\\begin{align} a \\\\ b \\end{align}$$\nand'],
  [
    '`\\begin{cases}a\\end{cases}` $$\\begin{cases}a\\end{cases}$$',
    '`\\begin{cases}a\\end{cases}` $$\\begin{cases}a\\end{cases}$$',
  ],
  ['$$\na\n$$, so\n\n\\[\nb\n\\]', '$$ a $$, so\n\n$$\nb\n$$'],
  ['Dear \\[Your name\\], \\(see below\\) \\(speed\\)', 'Dear \\[Your name\\], \\(see below\\) $speed$'],
  [
    '- \\[ \\] A \\[1\\], \\[2, 3\\] \\[DATE\\] \\[ abc \\]',
    '- \\[ \\] A \\[1\\], \\[2, 3\\] \\[DATE\\] $$ abc $$',
  ],
  ['- \\begin{cases}a\\end{cases}', '- $$\\begin{cases}a\\end{cases}$$'],
  ...[
    'Let $A = \\begin{pmatrix} 1 \\\\ 2 \\end{pmatrix}$ be',
    '$f = \\begin{cases}\n1\n\\end{cases}$ so',
    '$\n\\begin{cases}1\\end{cases}$ so',
  ].map((text) => [text, text]),
  ['**\\boxed{\\frac{1}{2}}** $\\boxed{x}$ `\\ce{a}`', '**$\\boxed{\\frac{1}{2}}$** $\\boxed{x}$ `\\ce{a}`'],
  ['\\(a `$&` b\\) __ZENTRI_STUDIO_PROTECTED_0__', '$a `$&` b$ __ZENTRI_STUDIO_PROTECTED_0__'],
])('reads the formulas of %j', (text, result) => {
  expect(processLatexBrackets(text)).toBe(result)
})

it.each([
  ['lists in each other', '- '.repeat(5000)],
  ['quotes in each other', '> 1. '.repeat(3000)],
  ['emphasis that is never closed', '*a_'.repeat(30_000)],
  ['links that are never closed', '[a]('.repeat(30_000)],
  ['bold words that are never closed', `So:\n\n**a**${'**Note: '.repeat(6000)}`],
  ['underlines', 'a\n---\n'.repeat(10_000)],
  ['lists of HTML in each other', '<ul><li>'.repeat(3000)],
  ['items of HTML in one line', `a <ul>${'<li>a'.repeat(40_000)}`],
  ['tags that are never closed', '<b><i>'.repeat(10_000)],
  ['cells that go over others', `<table>${'<tr><td rowspan=50 colspan=50>a'.repeat(5000)}`],
  ['quotes one after the other', '> a\n\n'.repeat(30_000)],
  ['brackets beside an address', `me@x.com ${'\\( a'.repeat(60_000)}`],
  ['addresses within each other', '/www.'.repeat(20_000)],
  ['signs behind an address', `http://a${'!'.repeat(100_000)}`],
  ['days that are repeated', '1. Mai\n'.repeat(20_000)],
  ['signs of comparisons', `${'> '.repeat(100_000)}\n\n${'> 5 '.repeat(50_000)}`],
  ['lines of nothing but signs', '=\n'.repeat(100_000)],
  ['blanks', ' '.repeat(200_000)],
  ['blanks below a text', `a\n${' '.repeat(200_000)}b`],
])('reads %s as text when they have no end', (_, text) => {
  const start = process.threadCpuUsage()
  withPlainWords(readAnswer(`${text}x`))
  expect(process.threadCpuUsage(start).user).toBeLessThan(5_000_000)
})

it('leaves long texts as they are, and code in those that have too much', () => {
  const table = `a | b\n--- | ---\n${'*a* | [b](c_d)\n'.repeat(900)}`
  const rule = '- '.repeat(60)
  const ordinary = `${'*a* [b](c) '.repeat(300)}\n\n${table}\n${rule}\n`
  expect(toPlainMarkdown(ordinary)).toBe(ordinary)
  const code = `\`\`\`\n${'a[b]*_'.repeat(1000)}\n\`\`\``
  const looped = toPlainMarkdown(`${code}\n${'`a_b` *'.repeat(3000)}`)
  expect(looped.replaceAll(/\n\n|(?<= ) /g, '')).toBe(`${code}\n${'`a_b` \\*'.repeat(3000)}`)
  expect(toPlainMarkdown(`a${'\u0301'.repeat(99)}b`)).toBe(`a${'\u0301'.repeat(50)}b`)
})

it.each([
  ['**注意：**请先备份', '**注意**：请先备份', '**注意**：请先备份'],
  ['**Name:**Ann', '**Name**:Ann', '**Name**:Ann'],
  [
    '这是**“重点”**的，**重要（注意）**的',
    '这是“**重点**”的，**重要（注意**）的',
    '这是“**重点**”的，**重要（注意**）的',
  ],
  ['`**注：**请` **[a](b)**后 **Name:** Ann', '`**注：**请` **[a](b)**后 **Name:** Ann', undefined],
])('writes bold words of %j so that every program reads them', (text, written, read) => {
  expect(toStandardBold(text)).toBe(written)
  if (read) expect(outline(unified().use(remarkParse).parse(written))).toBe(read)
})
