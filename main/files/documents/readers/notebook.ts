import { parseJSON } from '../../../../shared/utils/parseJson.ts'

interface Notebook {
  cells?: { cell_type?: string; source?: Lines; outputs?: Output[] }[]
  metadata?: { language_info?: { name?: string } }
}

interface Output {
  text?: Lines
  data?: Record<string, Lines>
  ename?: string
  evalue?: string
}

type Lines = string | string[]

/** What people see of a Jupyter notebook. Its pictures are letters in the file, and would take the room of all others. */
export function readNotebook(content: string): string {
  const { cells, metadata } = (parseJSON(content) ?? {}) as Notebook
  const language = metadata?.language_info?.name ?? 'python'
  // Those of long ago are read as they are written, and so is one that has to be mended.
  if (!cells) return content
  return cells
    .flatMap(({ cell_type: type, source, outputs = [] }) =>
      type === 'code'
        ? [toCode(join(source), language), ...outputs.map((output) => toCode(readOutput(output)))]
        : join(source),
    )
    .filter(Boolean)
    .join('\n\n')
}

const readOutput = ({ text, data, ename, evalue }: Output): string =>
  ename ? `${ename}: ${evalue}` : join(text ?? data?.['text/plain'])

const join = (lines: Lines = ''): string => [lines].flat().join('').trimEnd()

function toCode(code: string, language = ''): string {
  const marks = (code.match(/`{3,}/g) ?? []).map(({ length }) => length)
  const fence = '`'.repeat(Math.max(2, ...marks) + 1)
  return code && `${fence}${language}\n${code}\n${fence}`
}
