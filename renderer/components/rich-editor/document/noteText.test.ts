import { getSchema } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { expect, it } from 'vitest'

import { noteNodes } from '../nodes'
import { NoteText } from './noteText'

const schema = getSchema(noteNodes)

/** As people and other programs write them. */
const NOTE = `\uFEFF
---
tags: [one, two]   # my own
---
Setext heading
===

A *first* paragraph with __bold__, \`code\`, <kbd>Ctrl</kbd>, a price of $5 to $6,
[[a wiki link]], a [reference][place], a note[^1] and a hard  
break; 2 * 3 < 7 & so on \\*as it is\\*.
Roads of 10~20 km, 30~40 cars, ~~50 bikes~~.
## Heading without a blank line
* star list

* loose item
    1) nested
    2) in another way
- [ ] task
  - [x] nested task
    with a second line
- plain item

| Name     |  Size | x |
|:---------|------:|---|
| a \\| b   |    12 |   |
| \`c \\| d\` | **3** | y |
> A quote
> - with a list

~~~~js title="x"
\`\`\`
let a  = 1
~~~~

$$
E = mc^2
$$

<!-- a comment
over two lines -->
<div align="center">

*inside* HTML

</div>

[place]: https://example.com/a_b "Title"
[^1]: Footnote
***
Formula $a_1 + b$ at the end.   

`

const notes = [NOTE, NOTE.replaceAll('\n', '\r\n'), NOTE.replaceAll('\n\n', '\r\n\n')]

it.each(notes)('writes a letter into any block without touching the rest of the file (%#)', (text) => {
  const note = new NoteText(text, schema)
  const places: number[] = []
  note.doc.descendants((node, position) => {
    for (const { index } of (node.text ?? '').matchAll(/(?<=\w)\w/g)) places.push(position + index)
  })
  expect(places.length).toBeGreaterThan(200)
  for (const place of places) {
    const change = new Transform(note.doc)
    change.insert(place, schema.text('X', note.doc.resolve(place).marks()))
    const changed = note.write(change.doc)
    const at = changed.indexOf('X')
    expect(changed.slice(0, at) + changed.slice(at + 1)).toBe(text)
    change.delete(place, place + 1)
    expect(note.write(change.doc)).toBe(text)
  }
})

it.each([
  ['a\n\nb\n', 2, 'a\n\nc\n'],
  // Without the blank line the new text would belong to the list.
  ['- a\n# b\n', 1, '- a\n\nc\n'],
])('keeps apart what stands close together', (text, index, expected) => {
  const note = new NoteText(text, schema)
  const { doc } = note
  const start = doc.firstChild!.nodeSize
  const change = new Transform(doc)
  change.replaceWith(
    start,
    start + doc.child(1).nodeSize,
    schema.nodes.paragraph!.create(null, schema.text('c')),
  )
  expect(index && note.write(change.doc)).toBe(expected)
})

it.each(['', '\n\n'])('keeps a list from going on with the one before it: %j', (emptyLines) => {
  const note = new NoteText(`1. a\n   1. b\n\n${emptyLines}c\n\nd\n`, schema)
  const { orderedList, listItem, paragraph } = schema.nodes
  const item = listItem!.create(null, paragraph!.create(null, schema.text('e')))
  const { doc } = note
  const from = doc.firstChild!.nodeSize + emptyLines.length * 2
  const to = from + 3
  const changed = new Transform(doc).replaceWith(from, to, orderedList!.create(null, item)).doc
  const text = note.write(changed)
  expect(text).toBe(`1. a\n   1. b\n\n${emptyLines}1) e\n\nd\n`)
  const again = new NoteText(text, schema)
  expect(again.doc.children.filter(({ type }) => type.name === 'orderedList')).toHaveLength(2)
})

/** What somebody types into the first text that ends in "a", by pressing Enter before it for "\n". */
function type(text: string, typed: string): string {
  const note = new NoteText(text, schema)
  const change = new Transform(note.doc)
  let end = 0
  note.doc.descendants((node, position) => {
    if (!end && node.isTextblock && /a\s*$/.test(node.textContent)) end = position + 1 + node.content.size
  })
  if (typed.startsWith('\n')) {
    const isItem = note.doc.resolve(end).node(-1).type.name.endsWith('Item')
    change.split(end, isItem ? 2 : 1)
    end += isItem ? 4 : 2
  }
  const letters = typed.trimStart() || typed.replace('\n', '')
  if (letters) change.insert(end, schema.text(letters))
  return note.write(change.doc)
}

it.each([
  // A pause behind a word must not store another list.
  ['- [ ] a\n    - [x] b\n', ' ', '- [ ] a\n    - [x] b\n'],
  ['* a\n+ c\n', '\n', '* a\n*\n+ c\n'],
  ['- [ ] a\n', '\n', '- [ ] a\n- [ ]\n'],
  ['1) a\n', '\nb', '1) a\n2) b\n'],
  ['- b\n\t- a\n\t- c\n', '\nd', '- b\n\t- a\n\t- d\n\t- c\n'],
  ['1. b\n   - [ ] a\n   - [ ] c\n', '\nd', '1. b\n   - [ ] a\n   - [ ] d\n   - [ ] c\n'],
  // Nobody wants to read "\_\_\_" where the note is copied to.
  ['1. \\_x\\_ a\n', '\nb ___ c', '1. \\_x\\_ a\n2. b ___ c\n'],
  ['|a|b|\n|-|-|\n|1|2|\n', 'c', '|ac|b|\n|-|-|\n|1|2|\n'],
])('goes on in the style of the note: %j, typed %j', (text, typed, expected) => {
  expect(type(text, typed)).toBe(expected)
})

it('keeps the empty lines between paragraphs, and none at the ends', () => {
  const { paragraph } = schema.nodes
  const lines = ['', 'Dear Ann', '', 'so long', '', '', 'Bob', '']
  const doc = schema.topNodeType.create(
    null,
    lines.map((line) => paragraph!.create(null, line ? schema.text(line) : null)),
  )
  const text = 'Dear Ann\n\n\nso long\n\n\n\nBob\n'
  expect(new NoteText('', schema).write(doc)).toBe(text)
  const note = new NoteText(text, schema)
  expect(note.doc.children.map(({ textContent }) => textContent)).toEqual(lines.slice(1, -1))
  const change = new Transform(note.doc)
  change.insert(note.doc.firstChild!.nodeSize + 1, schema.text('and Tom'))
  expect(note.write(change.doc)).toBe('Dear Ann\n\nand Tom\n\nso long\n\n\n\nBob\n')
})

it('writes a leading line so that it begins no properties, and a heading with its last sign', () => {
  const { horizontalRule, heading, paragraph } = schema.nodes
  const doc = schema.topNodeType.create(null, [
    horizontalRule!.create(),
    heading!.create({ level: 2 }, schema.text('C #')),
    horizontalRule!.create(),
    paragraph!.create(),
  ])
  const text = new NoteText('', schema).write(doc)
  expect(text).toBe('***\n\n## C \\#\n\n---\n')
  expect(new NoteText(text, schema).doc.toString()).toBe(doc.toString())
  const isBelowEmptyLine = schema.topNodeType.create(null, [paragraph!.create(), ...doc.children])
  expect(new NoteText('', schema).write(isBelowEmptyLine)).toBe(text)
})

it.each([
  '1. no list',
  '# no heading',
  '*no* _emphasis_',
  'a $b$ c',
  '<b>',
  '&amp;',
  '[a](b)',
  'See <https://a.example> now',
  '> x',
  '---',
  '\\',
])('writes what only looks like Markdown so that it stays a text: %s', (text) => {
  const note = new NoteText('', schema)
  const doc = schema.topNodeType.create(null, schema.nodes.paragraph!.create(null, schema.text(text)))
  expect(new NoteText(note.write(doc), schema).doc.textContent).toBe(text)
})

it.each(['orderedList', 'bulletList'])('keeps a number that was typed into an item of a list: %s', (kind) => {
  const { paragraph, listItem, [kind]: list } = schema.nodes
  const items = ['Greeting', '2. Homework', '3) 3 sums', '[x] sums'].map((text) =>
    listItem!.create(null, paragraph!.create(null, schema.text(text))),
  )
  const doc = schema.topNodeType.create(null, [list!.create(null, items), paragraph!.create()])
  const text = new NoteText('', schema).write(doc)
  expect(new NoteText(text, schema).doc.toString()).toBe(doc.toString())
})

it('keeps a formula that was never ended from those that follow it', () => {
  const note = new NoteText('', schema)
  const { paragraph, blockMath } = schema.nodes
  const doc = schema.topNodeType.create(null, [
    paragraph!.create(null, schema.text('$$E = mc^2')),
    paragraph!.create(null, schema.text('and so on')),
    blockMath!.create({ latex: 'x' }),
  ])
  expect(new NoteText(note.write(doc), schema).doc.child(1).textContent).toBe('and so on')
})

it('reads asterisks that multiply as such', () => {
  const text = '12*8*10 mm, **2*3** and (140-a)*w*0.85/(72*c)\n'
  const { doc } = new NoteText(text, schema)
  expect(doc.textContent).toBe('12*8*10 mm, 2*3 and (140-a)*w*0.85/(72*c)')
})

it('keeps the lines to write on of a form', () => {
  const text = 'Date: __/__/____, (___) true, x=___, y=___. **___** and __bold__.\n'
  const { doc } = new NoteText(text, schema)
  expect(doc.textContent).toBe('Date: __/__/____, (___) true, x=___, y=___. ___ and bold.')
})

const TEXT = (text: string, ...marks: string[]) =>
  schema.text(
    text,
    marks.map((name) => schema.mark(name)),
  )

const LINK = (text: string, isBold = false) =>
  schema.text(text, [
    schema.mark('enhancedLink', { href: 'https://a.b' }),
    ...(isBold ? [schema.mark('bold')] : []),
  ])

it.each([
  [[TEXT('Name:', 'bold'), TEXT('Ann')], '<strong>Name:</strong>Ann'],
  [[TEXT('注意：', 'bold'), TEXT('请')], '**注意：**请'],
  [
    [TEXT('one ', 'bold'), TEXT('two', 'bold', 'italic'), TEXT(' three', 'italic')],
    '**one *two*** <em>three</em>',
  ],
  [[LINK('https://', true), LINK('a.b')], '[<strong>https://</strong>a.b](https://a.b)'],
  [[LINK('https://a.b', true)], '[**https://a.b**](https://a.b)'],
  // Typed addresses are links when the note is opened again.
  [[TEXT('see https://a.b/c_d*e, [f_g] '), TEXT('so', 'bold')], 'see https://a.b/c_d*e, [f_g] **so**'],
  [[TEXT('Write to f_g_h@i.jk.')], 'Write to f_g_h@i.jk.'],
  [[TEXT('(www.a.b/c)')], '(www.a.b/c)'],
  [[TEXT('www.a.b/c_d')], '[www.a.b/c_d](http://www.a.b/c_d)'],
  [[TEXT('a'), TEXT('(b) ', 'strike'), TEXT('c'), TEXT('d', 'bold')], 'a<s>(b)</s> c**d**'],
  // Signs beside other signs.
  [[TEXT('a', 'italic', 'underline'), TEXT('b')], '<em><u>a</u></em>b'],
  [
    [TEXT('10'), TEXT('-3', 'superscript'), TEXT(' g CO'), TEXT('2', 'subscript')],
    '10<sup>-3</sup> g CO<sub>2</sub>',
  ],
  [[TEXT('x'), TEXT('n', 'subscript', 'underline'), TEXT('+1', 'subscript')], 'x<sub><u>n</u>+1</sub>'],
  [
    [TEXT('é'), TEXT('www.a.b/c_d', 'bold', 'underline')],
    'é[<strong><u>www.a.b/c_d</u></strong>](http://www.a.b/c_d)',
  ],
  // Formats that begin together and end one after the other, or the other way round.
  [
    [
      TEXT('a ', 'bold', 'strike'),
      TEXT('b', 'bold', 'strike', 'underline'),
      TEXT(' c', 'bold', 'strike'),
      TEXT(' d ', 'strike'),
      TEXT('e ', 'bold', 'strike'),
      TEXT('f', 'bold', 'strike', 'underline'),
      TEXT(' g', 'bold', 'strike'),
    ],
    '**~~a <u>b</u> c~~** ~~d **e <u>f</u> g**~~',
  ],
  [[TEXT('see ', 'bold'), LINK('a', true), LINK('b')], '**see** [**a**b](https://a.b)'],
  [[TEXT('好，', 'bold'), TEXT('é', 'italic')], '<strong>好，</strong><em>é</em>'],
])('writes formats so that they are read again: %s', (parts, written) => {
  const doc = schema.topNodeType.create(null, schema.nodes.paragraph!.create(null, parts))
  const text = new NoteText('', schema).write(doc).trim()
  expect(text).toBe(written)
  expect(new NoteText(text, schema).doc.firstChild!.textContent).toBe(doc.textContent)
})

it('shows as source only what it has no other way to show', () => {
  const sources = new NoteText(NOTE, schema).doc.children.filter(({ type }) => type.name === 'sourceBlock')
  expect(sources.map(({ textContent }) => textContent.slice(0, 8))).toEqual([
    '<!-- a c',
    '</div>',
    '[place]:',
  ])
  const held = '$$a = \\$5$$\n\nhttps://example.com/?a=1&b=2\n\na | b\n--- | ---\n1 | 2 | 3\n'
  const kinds = new NoteText(held, schema).doc.children.map(({ type }) => type.name)
  // The third cell would be lost.
  expect(kinds).toEqual(['blockMath', 'paragraph', 'sourceBlock', 'paragraph'])
})

it.each([
  ['**注意：**请先备份。', '"注意：","请先备份。"'],
  ['这是**“重要”**的，*很*！', '"这是","“重要”","的，","很","！"'],
  ['**Tip:**🔥 hot 🍓**(Fizz)**🍓', '"Tip:","🔥 hot 🍓","(Fizz)","🍓"'],
  ['**`**`注意\\**：**请', '"**","注意**：","请"'],
  ['见https://example.com/a，后面**粗**。', '"见","https://example.com/a","，后面","粗","。"'],
  ['2** 个 **5', '"2** 个 **5"'],
  ['原价~~￥199~~现价，***真的！***好', '"原价","￥199","现价，","真的！","好"'],
])('reads bold text and addresses of languages without blanks: %s', (text, parts) => {
  const { doc } = new NoteText(text, schema)
  expect(doc.firstChild!.children.map((part) => JSON.stringify(part.text)).join()).toBe(parts)
})

it.each([
  ['So $$a = b$$ holds.', 'a = b', true],
  ['1. So:\n   $$a = b$$', 'a = b', true],
  ['| x |\n| - |\n| So $$a$$ |', 'a', true],
  ['So $a$ holds.', 'a', false],
  ['So $ a $ holds.', ' a ', false],
  ['So $ 5 or $ 6, 7 $ or 8 $.', undefined, undefined],
  ['From $$ to $$$.', undefined, undefined],
  ['So 100$, 200$, $5到$10, $HOME/$USER, $$ is dear, $$ cheap, $$$ – 5 or $ – 3.', undefined, undefined],
  ['So $a\n= b$ holds.', 'a\n= b', false],
])('reads a formula in the middle of a text as answers show it: %j', (text, latex, isDisplayed) => {
  const note = new NoteText(text, schema)
  const found: Node[] = []
  let start = 1
  note.doc.descendants((node, position) => {
    if (node.type.name.endsWith('Math')) found.push(node)
    if (node.text?.startsWith('So')) start = position
  })
  expect(found[0]?.attrs.latex).toBe(latex)
  if (found[0]?.type.name === 'inlineMath') expect(found[0].attrs.isDisplayed).toBe(isDisplayed)
  const change = new Transform(note.doc)
  change.insert(start, schema.text('X'))
  expect(note.write(change.doc).replace('X', '')).toBe(text)
})

it.each([
  ['- \n- b\n', 'bulletList(listItem(paragraph), listItem(paragraph("b")))'],
  ['- \n  ```\n  a\n  ```\n\n  b\n', 'bulletList(listItem(paragraph, codeBlock("a"), paragraph("b")))'],
  ['>\n', 'blockquote(paragraph)'],
  ['> - \n> - b\n', 'blockquote(bulletList(listItem(paragraph), listItem(paragraph("b"))))'],
  ['1.\n2. b\n', 'orderedList(listItem(paragraph), listItem(paragraph("b")))'],
  [
    '- a\n  1. b\n  5) c\n',
    'bulletList(listItem(paragraph("a"), orderedList(listItem(paragraph("b"))), orderedList(listItem(paragraph("c")))))',
  ],
  ['- a\n  - &nbsp;\n', 'bulletList(listItem(paragraph("a"), bulletList(listItem(paragraph))))'],
  [
    '- a\n  - [ ] b\n\n    c\n',
    'bulletList(listItem(paragraph("a"), taskList(taskItem(paragraph("b"), paragraph("c")))))',
  ],
  ['- [ ] a\n\n- [x] b\n', 'taskList(taskItem(paragraph("a")), taskItem(paragraph("b")))'],
  [
    '- a\n  - b\n  - [ ]\n\n  c\n',
    'bulletList(listItem(paragraph("a"), bulletList(listItem(paragraph("b"))), taskList(taskItem(paragraph)), paragraph("c")))',
  ],
  ['1. a\n   - [ ]\n', 'orderedList(listItem(paragraph("a"), taskList(taskItem(paragraph))))'],
  ['1. ![a](b.png) 2\\. c\n', 'orderedList(listItem(paragraph(image, " 2. c")))'],
  [
    '1. Run\n   ```\n   a\n   ```\n   then\n',
    'orderedList(listItem(paragraph("Run"), codeBlock("a"), paragraph("then")))',
  ],
  [
    '- **a ($b$[^1]):** c\n',
    'bulletList(listItem(paragraph(bold("a ("), inlineMath, inlineSource, bold("):"), " c")))',
  ],
])('shows lists as answers do: %j', (text, shown) => {
  expect(new NoteText(text, schema).doc.firstChild!.toString()).toBe(shown)
})

it.each([
  '- [ ] a\n\n  | b |\n  | --- |\n  | c |\n',
  '- a\n  > b\n\n  $$\n  x\n  $$\n',
  '- a\n  1. b\n\n  c\n\n  2. d\n',
])('writes the blocks of an item so that they stay what they are: %j', (text) => {
  const { doc } = new NoteText(text, schema)
  expect(doc.firstChild!.firstChild!.childCount).toBeGreaterThan(1)
  expect(new NoteText('', schema).write(doc)).toBe(text)
})

it('finds the lines of a text in the editor, and where they are written', () => {
  const text =
    '# Plan\n\nfirst\n**second**\n\n- a\n  - b\n\n| c | d |\n| - | - |\n| e | f |\n\n~~~\nx\n\ny\n~~~\n\nend\n'
  const note = new NoteText(text, schema)
  const lines = text.split('\n').flatMap((line, index) => (/\w/.test(line) ? index + 1 : []))
  expect(lines.map((line) => note.lineAt(note.doc, note.placeOf(line)))).toEqual(lines)
})

it('shows as source what lies too deep in itself to be read, and writes it back', () => {
  const text = `# Mine\n\n${'> '.repeat(9000)}a\n`
  const note = new NoteText(text, schema)
  expect(note.doc.textContent).toContain('Mine')
  expect(note.write(note.doc)).toBe(text)
})

it('keeps the lines and the empty box of tasks below a list', () => {
  const text = '- a\n- [ ] b\n  c\n- [ ]\n'
  expect(new NoteText(text, schema).doc.child(1).toString()).toBe(
    'taskList(taskItem(paragraph("b", softBreak, "c")), taskItem(paragraph))',
  )
})
