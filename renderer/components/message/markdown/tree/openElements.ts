import type { RootContent } from 'mdast'

const TAG = /<!--[^]*?-->|<(\/?)([a-z][\w-]*)(?:"[^"]*"|'[^']*'|[^'">])*>/gi
/** Elements without an end, and those whose end may be left out. */
const WITHOUT_END =
  /^(?:area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr|p|li|dt|dd|tr|td|th|thead|tbody|tfoot|option)$/i

/** How many elements a row of Markdown blocks leaves open, because HTML ends with its tag and not with its line. */
export function countOpenElements(nodes: readonly RootContent[]): number {
  let open = 0
  for (const node of nodes) {
    if (node.type !== 'html') continue
    for (const [tag, slash, name] of node.value.matchAll(TAG)) {
      if (!name || WITHOUT_END.test(name) || tag.endsWith('/>')) continue
      open = Math.max(0, open + (slash ? -1 : 1))
    }
  }
  const last = nodes.at(-1)
  // A document belongs to its type.
  return open || Number(last?.type === 'html' && /^\s*<!doctype[^>]*>\s*$/i.test(last.value))
}
