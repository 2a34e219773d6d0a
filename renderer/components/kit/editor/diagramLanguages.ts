import { StreamLanguage, type StreamParser } from '@codemirror/language'

interface State {
  inComment: boolean
}

const dot: StreamParser<State> = {
  name: 'dot',
  startState: () => ({ inComment: false }),
  token(stream, state) {
    if (state.inComment || stream.match('/*')) {
      state.inComment = !stream.match(/^.*?\*\//)
      if (state.inComment) stream.skipToEnd()
      return 'comment'
    }
    if (stream.eatSpace()) return null
    if (stream.match('//') || (stream.sol() && stream.peek() === '#')) {
      stream.skipToEnd()
      return 'comment'
    }
    if (stream.match(/^"(?:[^"\\]|\\.)*"?/)) return 'string'
    if (stream.match(/^-[->]/)) return 'operator'
    if (stream.match(/^-?(?:\.\d+|\d+(?:\.\d*)?)/)) return 'number'
    if (stream.match(/^(?:strict|graph|digraph|subgraph|node|edge)\b/i)) return 'keyword'
    if (stream.match(/^\w+(?=\s*=)/)) return 'propertyName'
    if (stream.match(/^\w+/)) return 'variableName'
    stream.next()
    return null
  },
  languageData: { commentTokens: { line: '//', block: { open: '/*', close: '*/' } } },
}

const MERMAID_KINDS =
  /^(?:flowchart|graph|sequenceDiagram|classDiagram|stateDiagram(?:-v2)?|erDiagram|journey|gantt|pie|mindmap|timeline|quadrantChart|gitGraph|requirementDiagram|sankey-beta|xychart-beta|block-beta)\b/
const MERMAID_WORDS =
  /^(?:subgraph|end|participant|actor|as|loop|alt|else|opt|par|and|critical|break|rect|note|over|left of|right of|activate|deactivate|class|classDef|click|style|linkStyle|direction|state|title|section|dateFormat|axisFormat|TB|TD|BT|LR|RL)\b/

const mermaid: StreamParser<null> = {
  name: 'mermaid',
  startState: () => null,
  token(stream) {
    if (stream.eatSpace()) return null
    if (stream.match('%%')) {
      stream.skipToEnd()
      return 'comment'
    }
    if (stream.match(/^"[^"]*"?/)) return 'string'
    if (stream.match(/^\|[^|]*\|/)) return 'string'
    if (stream.match(/^(?:<{0,2}[-.=]{2,}[>xo)]{0,2}|-\.+->?|:::?)/)) return 'operator'
    if (stream.match(MERMAID_KINDS) || stream.match(MERMAID_WORDS)) return 'keyword'
    if (stream.match(/^\d+(?:\.\d+)?\b/)) return 'number'
    if (stream.match(/^[\p{L}\p{N}_]+/u)) return 'variableName'
    stream.next()
    return null
  },
  languageData: { commentTokens: { line: '%%' } },
}

export const dotLanguage = StreamLanguage.define(dot)
export const mermaidLanguage = StreamLanguage.define(mermaid)
