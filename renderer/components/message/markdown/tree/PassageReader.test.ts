import type { Root } from 'mdast'
import { markdownSyntax } from '@shared/markdown/readMarkdown'
import { expect, it } from 'vitest'

import { PassageReader } from './PassageReader'

const PLUGINS = markdownSyntax()

/** The tree without positions, in one piece. */
function readWhole(reader: PassageReader, text: string): Root {
  const children = reader.read(text).flatMap(({ tree }) => tree.children)
  return JSON.parse(
    JSON.stringify({ type: 'root', children }, (key, value) => (key === 'position' ? undefined : value)),
  )
}

const TEXT = `# Title

One paragraph with **bold** words, \`code\` and [a link][docs], $x^2$ and a note[^n].
It goes on.

1. First
2. Second

   with a paragraph

3. Third
   - nested
   - more

     \`\`\`js
     let a = 1

     let b = 2
     \`\`\`
10. Tenth
12) Twelfth
9. Ninth
- and a point

2024 was a year. - and a dash

- one
- two
- three
- four

* another list
* of stars

    still the list

\`\`\`ts
const text = "**not bold**"

- no list
\`\`\`

| a | b |
| --- | :-: |
| 1 | 2 |
| 3 | \`4\` |
| 5 | 6 |
| 7 | 8 |

<details>
<summary>More</summary>

Inside **here**.

- x

</details>

$$
a + b
$$

> Quote
> [!NOTE]

Setext
===

    indented

    code

Last [words][docs], [others] and [Straße \\[1\\]].

[docs]: https://example.com/docs "Title"
[others]: https://example.com/others
[Straße \\[1\\]]: https://example.com/street

[^n]: The note

    goes on.

- one
- two[^m], then [three]
- four
- five

[^m]: Another note.

[three]: https://example.com/three
`

function random(seed: number) {
  return (limit: number) => (seed = (seed * 48271) % 2147483647) % limit
}

it('reads a growing text as it reads the whole', () => {
  for (let seed = 1; seed <= 4; seed += 1) {
    const upTo = random(seed)
    const reader = new PassageReader(PLUGINS)
    for (let end = 0; end < TEXT.length;) {
      end = Math.min(TEXT.length, end + 1 + upTo(seed * 6))
      const text = TEXT.slice(0, end)
      expect(readWhole(reader, text), JSON.stringify(text.slice(-60))).toEqual(
        readWhole(new PassageReader(PLUGINS), text),
      )
    }
  }
})

it('reads only what is new', () => {
  const list = (length: number) =>
    Array.from({ length }, (_, index) => `${index + 1}. An **item** with \`code\`\n`).join('')
  const table = (length: number) => `| a | b |\n| - | - |\n${'| one | **two** |\n'.repeat(length)}`
  const code = `\`\`\`js\n${'let a = 1\n'.repeat(2000)}`
  for (const text of [TEXT.repeat(12), list(400), table(400), code]) {
    const timeOf = (run: () => void) => {
      const start = process.threadCpuUsage()
      run()
      return process.threadCpuUsage(start).user
    }
    const whole = Math.min(...[1, 2, 3].map(() => timeOf(() => new PassageReader(PLUGINS).read(text))))
    const reader = new PassageReader(PLUGINS)
    const steps = 300
    const growing = timeOf(() => {
      for (let step = 1; step <= steps; step += 1) reader.read(text.slice(0, (text.length * step) / steps))
    })
    // Reading all of it at every step would take half as many times as there are steps.
    expect(growing / whole).toBeLessThan(steps / 8)
  }
})

it('reads a text of nothing but headings in good time', { timeout: 10_000 }, () => {
  const [passage] = new PassageReader(PLUGINS).read('=\n'.repeat(10_000))
  expect(passage!.source).toHaveLength(20_000)
})
