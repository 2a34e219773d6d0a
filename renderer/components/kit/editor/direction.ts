import { type Extension, type Range } from '@codemirror/state'
import { Decoration, EditorView } from '@codemirror/view'
import { beginsAtRight } from '@shared/utils/beginsAtRight'

import { isProse } from './isProse'

export const followDirection = (language: string): Extension => (isProse(language) ? directionOfLines : [])

const fromRight = Decoration.line({ attributes: { dir: 'rtl' } })
const directionOfLines: Extension = [
  EditorView.perLineTextDirection.of(true),
  EditorView.theme({ '.cm-line[dir=rtl]': { textAlign: 'right' } }),
  EditorView.decorations.of(({ state: { doc }, visibleRanges }) => {
    const found: Range<Decoration>[] = []
    for (const { from, to } of visibleRanges) {
      for (let line = doc.lineAt(from); ; line = doc.line(line.number + 1)) {
        if (beginsAtRight(line.text)) found.push(fromRight.range(line.from))
        if (line.to >= to) break
      }
    }
    return Decoration.set(found)
  }),
]
