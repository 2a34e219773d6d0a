import type { MessagePart } from '@shared/data/message'

/** One call of every tool that has a view of its own, with what its line and its body say when it is done. */
interface TestCall {
  name: string
  input: unknown
  output: unknown
  line: string
  /** While it runs, where that reads otherwise. */
  running?: string
  body?: string
}

const image =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

export const TEST_CALLS: readonly TestCall[] = [
  {
    name: 'Bash',
    input: { command: 'pdfinfo program-2025.pdf' },
    output: 'Pages: 13\n<img src=x onerror=alert(1)>',
    line: 'Ran command pdfinfo program-2025.pdf',
    running: 'Running command pdfinfo program-2025.pdf Running',
    body: 'Command pdfinfo program-2025.pdf Output Pages: 13 <img src=x onerror=alert(1)>',
  },
  {
    name: 'Edit',
    input: {
      file_path: '/festival/program.css',
      old_string: 'height: 12.6mm\n',
      new_string: 'height: 11.4mm\n',
    },
    output: 'Saved',
    line: 'Edited file program.css',
    running: 'Editing file program.css Running',
    body: 'height: 12.6mm height: 11.4mm Saved',
  },
  {
    name: 'MultiEdit',
    input: { file_path: '/a/b.txt', edits: [{ old_string: 'one', new_string: 'two' }] },
    output: 'Saved',
    line: 'Edited file b.txt',
    running: 'Editing file b.txt Running',
    body: 'one two',
  },
  {
    name: 'ExitPlanMode',
    input: { plan: 'First measure.\n\nThen **print**.' },
    output: 'Go on',
    line: 'Plan 2 steps',
    body: 'First measure. Then print. Go on',
  },
  {
    name: 'Glob',
    input: { pattern: '**/*.tsx' },
    output: '/a/One.tsx\n/a/Two.tsx',
    line: 'Searched code files 2 files',
    running: 'Searching code files Running',
    body: '/a/One.tsx /a/Two.tsx',
  },
  {
    name: 'Grep',
    input: { pattern: 'evening' },
    output: 'src/a.css:12:.evening {',
    line: 'Searched evening 1 line',
    running: 'Searching evening Running',
    body: 'src/a.css:12:.evening {',
  },
  {
    name: 'NotebookEdit',
    input: { notebook_path: '/a/visits.ipynb' },
    output: 'Cell *replaced*',
    line: 'Edited file visits.ipynb',
    running: 'Editing file visits.ipynb Running',
    body: 'Cell replaced',
  },
  {
    name: 'Read',
    input: { file_path: '/library/visitors-2025.csv' },
    output: [{ type: 'text', text: '     1→week,visitors\n     2→1,212\n' }],
    line: 'Viewed file visitors-2025.csv 2 lines, 20 B',
    running: 'Viewing file visitors-2025.csv Running',
    body: '1 week,visitors 2 1,212',
  },
  {
    name: 'Search',
    input: 'opening hours',
    output: 'one\ntwo',
    line: 'Search 2 results',
    running: 'Search Running',
    body: 'Search query: opening hours Search results: one two',
  },
  {
    name: 'Skill',
    input: { skill: 'pdf', args: '--all' },
    output: 'Loaded',
    line: 'Skill pdf',
    body: 'Arguments --all Output Loaded',
  },
  {
    name: 'ToolSearch',
    input: { query: 'mail' },
    output: [{ type: 'tool_reference', tool_name: 'send_mail' }],
    line: 'Find tools mail 1 result',
    running: 'Find tools mail Running',
    body: 'Input query mail Output matches send_mail',
  },
  {
    name: 'WebFetch',
    input: { url: 'https://example.org/hours' },
    output: 'Open from nine',
    line: 'Viewed web page https://example.org/hours',
    running: 'Viewing web page https://example.org/hours Running',
    body: 'Open from nine',
  },
  {
    name: 'WebSearch',
    input: { query: 'school holidays February 2025' },
    output: 'one\ntwo\nthree',
    line: 'Searched the web school holidays February 2025 3 results',
    running: 'Searching the web school holidays February 2025 Running',
    body: 'one two three',
  },
  {
    name: 'Write',
    input: { file_path: '/a/notes.txt', content: 'Hello' },
    output: 'Written',
    line: 'Wrote file notes.txt',
    running: 'Writing file notes.txt Running',
    body: '1 Hello',
  },
  {
    name: 'Agent',
    input: { description: 'Compare both pages' },
    output: { status: 'completed', totalTokens: 12_300, totalToolUseCount: 4, totalDurationMs: 65_000 },
    line: 'Agent Compare both pages 12.3K · 4 tool calls · 1m 5s',
    running: 'Agent Compare both pages Running',
  },
  {
    name: 'TaskCreate',
    input: { subject: 'Make the rows lower' },
    output: {},
    line: 'New to-do Make the rows lower',
  },
  {
    name: 'TaskGet',
    input: { taskId: '3' },
    output: { task: { id: '3', subject: 'Print', status: 'in_progress' } },
    line: 'Read to-do #3',
    body: 'Print In progress',
  },
  { name: 'TaskUpdate', input: { taskId: '3' }, output: {}, line: 'Update to-do #3' },
  {
    name: 'TaskList',
    input: {},
    output: { tasks: [{ id: '1', subject: 'Measure', status: 'completed', owner: 'Ada' }] },
    line: 'To-dos to-do list',
    body: 'Measure Ada Done',
  },
  {
    name: 'TaskOutput',
    input: { task_id: 'b1' },
    output: 'Half done',
    line: 'Read subtask output b1',
    body: 'Output Half done',
  },
  {
    name: 'TaskStop',
    input: { shell_id: 's1' },
    output: { message: 'Stopped it' },
    line: 'Stop subtask s1',
    body: 'Output Stopped it',
  },
  {
    name: 'web_search',
    input: { query: 'boiler prices' },
    output: [{ id: 'a-1', url: 'https://www.example.org/boilers', title: 'Boilers' }],
    line: 'Searched the web boiler prices 1 result',
    running: 'Searching: boiler prices',
    body: 'Boilers example.org',
  },
  {
    name: 'kb_search',
    input: { query: 'house style' },
    output: [{ id: 'k-1', content: 'Write short sentences.' }],
    line: 'Searched documents house style 1 result',
    running: 'Searching: house style',
    body: 'k-1 Write short sentences.',
  },
  {
    name: 'mcp__atlas__lookUp',
    input: { query: 'capital of France' },
    output: {
      content: [
        { type: 'text', text: '{"id":12345678901234567890,"names":[]}' },
        { type: 'image', data: image, mimeType: 'image/png' },
      ],
      metadata: { type: 'mcp', serverId: 's1', serverName: 'Atlas' },
    },
    line: 'Atlas : lookUp capital of France',
    running: 'atlas : lookUp capital of France Running',
    body: 'Input query capital of France Output { "id": 12345678901234567890, "names": [] }',
  },
  {
    name: 'tool_search',
    input: { query: 'mail' },
    output: { matchedNamespaces: [{ namespace: 'mcp:mail', tools: [{ name: 'send' }] }] },
    line: 'tool_search · "mail"',
    running: 'tool_search · "mail" Running Input query mail',
    body: 'Input query mail mcp:mail (1) send',
  },
]

/** As the call stands in a message. */
export const toTestPart = (
  { name, input, output }: TestCall,
  state: 'input-available' | 'output-available' | 'output-error',
): MessagePart =>
  ({
    type: 'dynamic-tool',
    toolName: name,
    toolCallId: `${name}-${state}`,
    state,
    input,
    ...(state === 'output-available' && { output }),
    ...(state === 'output-error' && { errorText: 'It broke' }),
  }) as MessagePart
