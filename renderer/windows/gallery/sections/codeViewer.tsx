import { CodeBlock } from '@renderer/components/message/code/CodeBlock'
import { CodeViewer } from '@renderer/components/message/code/CodeViewer'

import { Example, type GallerySection } from '../section'

const python = `from dataclasses import dataclass


@dataclass
class Backup:
    """One copy, and when it was made."""

    name: str
    size: int = 0

    def is_empty(self) -> bool:
        return self.size == 0  # nothing in it


backups = [Backup(f"day-{day}", day * 1024) for day in range(3)]
print(max(backups, key=lambda backup: backup.size).name)`
const log = Array.from(
  { length: 2000 },
  (_, index) =>
    `{"line": ${index + 1}, "level": "${index % 7 ? 'info' : 'warn'}", "ms": ${(index * 37) % 400}}`,
).join('\n')

const Examples = () => (
  <>
    <Example title="In an answer" className="block">
      <CodeBlock code={python} language="python" />
    </Example>
    <Example
      title="A long text"
      note="Only the lines in sight are drawn; a selection copies all lines between its ends."
    >
      <CodeViewer
        value={log}
        language="json"
        maxHeight={240}
        options={{ lineNumbers: true }}
        className="w-full rounded-xl border bg-card py-2"
      />
    </Example>
  </>
)

export default { title: 'Code in messages', group: 'Content', Examples } satisfies GallerySection
