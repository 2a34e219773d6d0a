import { useState } from 'react'

import { CodeEditor } from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const typescript = `/** Keeps the newest backups. */
export async function prune(folder: string, keep = 3): Promise<string[]> {
  const names = await list(folder)
  const old = names.toSorted().slice(0, -keep)
  for (const name of old) await remove(\`\${folder}/\${name}\`)
  return old // what is gone
}
`
const json = `{
  "name": "notes",
  "private": true,
  "limits": { "files": 200, "depth": 4.5 }
}
`
const mermaid = `flowchart LR
  ask["A question"] --> search{Known?}
  search -->|yes| answer
  search -.->|no| web %% needs a key
`

function Examples() {
  const [text, setText] = useState(typescript)
  return (
    <>
      <Example title="Editor" note="Ctrl+F searches, Ctrl+S saves; Escape and then Tab leaves it.">
        <CodeEditor
          value={text}
          language="typescript"
          onChange={setText}
          className="w-full rounded-xl border bg-card"
        />
      </Example>
      <Example title="Reading" className="grid grid-cols-2 items-stretch *:rounded-xl *:border">
        <CodeEditor value={json} language="json" readOnly options={{ lint: true }} />
        <CodeEditor value={mermaid} language="mermaid" editable={false} options={{ lineNumbers: false }} />
      </Example>
    </>
  )
}

export default { title: 'Source code', group: 'Content', Examples } satisfies GallerySection
