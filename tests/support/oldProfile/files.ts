import Database from 'better-sqlite3'
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { OLD, SECRET, timeText } from './ids.ts'
import { oldFiles, TINY_PNG } from './tables.ts'

/** What it kept outside of its browser. */
export function writeFiles(folder: string, isEmpty: boolean): void {
  const write = (place: string, content: string | Buffer) => {
    const file = path.join(folder, place)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, content)
  }
  write('version.log', '1.9.15\n')
  write('config.json', JSON.stringify({ language: 'en-US', disableHardwareAcceleration: true }))
  mkdirSync(path.join(folder, 'Data/Files'), { recursive: true })
  if (isEmpty) return

  const png = Buffer.from(TINY_PNG, 'base64')
  write(`Data/Files/${oldFiles.pdf.name}`, '%PDF-1.4\n')
  write(`Data/Files/${oldFiles.picture.name}`, png)
  write(`Data/Files/${oldFiles.painted.name}`, png)
  write(`Data/Files/${oldFiles.withoutExtension.name}`, 'Read me')
  write(
    'Data/Files/custom-minapps.json',
    JSON.stringify([{ id: 'own-app', name: 'Weather', url: 'https://example.com/weather', logo: '' }, 5]),
  )
  write('Data/Notes/Packing.md', '# Packing\n\nTake a blanket.')

  const workspace = path.join(folder, 'Data/Agents', OLD.agent.slice(-9))
  write(path.relative(folder, path.join(workspace, 'SOUL.md')), 'You are patient.')
  write(path.relative(folder, path.join(workspace, 'memory/FACT.md')), 'The person likes trains.')
  write(path.relative(folder, path.join(workspace, 'plan.txt')), 'Vienna')
  const project = workspace.replaceAll(/[^A-Za-z0-9]/g, '-')
  const line = {
    type: 'user',
    sessionId: OLD.resumeToken,
    cwd: workspace,
    message: { role: 'user', content: 'Hello' },
  }
  write(`.claude/projects/${project}/${OLD.resumeToken}.jsonl`, `${JSON.stringify(line)}\n`)

  writeAgentsDatabase(path.join(folder, 'Data/agents.db'))
  writeKnowledge(path.join(folder, 'Data/KnowledgeBase', OLD.knowledgeBase))
}

type Rows = readonly [Record<string, string | number | null>, ...Record<string, string | number | null>[]]

function writeTable(db: Database.Database, table: string, rows: Rows): void {
  const columns = Object.keys(rows[0])
  db.exec(`CREATE TABLE ${table} (${columns.join(', ')})`)
  const insert = db.prepare(
    `INSERT INTO ${table} VALUES (${columns.map((column) => `@${column}`).join(', ')})`,
  )
  for (const row of rows) insert.run(row)
}

const created = { created_at: timeText(), updated_at: timeText(1) }

function writeAgentsDatabase(file: string): void {
  const db = new Database(file)
  writeTable(db, 'agents', [
    {
      id: OLD.agent,
      type: 'claude-code',
      name: 'Conductor',
      description: 'Knows the way',
      accessible_paths: '[]',
      instructions: 'Be on time.',
      model: 'zhipu:glm-4',
      plan_model: null,
      small_model: null,
      mcps: JSON.stringify([OLD.mcpServer, 'nobody']),
      configuration: JSON.stringify({ avatar: '🚄', env_vars: { TOKEN: `${SECRET}-agent` } }),
      sort_order: 0,
      ...created,
    },
    {
      id: 'agent_2',
      type: 'claude-code',
      name: 'Without tools',
      description: null,
      accessible_paths: '/home/me/elsewhere',
      instructions: null,
      model: 'nobody:gone',
      plan_model: null,
      small_model: null,
      mcps: '',
      configuration: 'no JSON',
      sort_order: 1,
      ...created,
    },
  ])
  writeTable(db, 'sessions', [
    {
      id: OLD.session,
      agent_id: OLD.agent,
      name: 'To Vienna',
      accessible_paths: '[]',
      sort_order: 0,
      ...created,
    },
    {
      id: 'session_lost',
      agent_id: 'nobody',
      name: 'Lost',
      accessible_paths: null,
      sort_order: 1,
      ...created,
    },
  ])
  writeTable(db, 'skills', [
    { id: 'skill_1', name: 'Timetables', folder_name: 'timetables', description: 'Reads them', ...created },
  ])
  writeTable(db, 'agent_skills', [{ agent_id: OLD.agent, skill_id: 'skill_1', is_enabled: 1, ...created }])
  const task = {
    agent_id: OLD.agent,
    prompt: 'Look for delays',
    timeout_minutes: null,
    status: 'active',
    ...created,
  }
  writeTable(db, 'scheduled_tasks', [
    { id: 'task_1', name: 'Every morning', schedule_type: 'cron', schedule_value: '0 8 * * *', ...task },
    {
      id: 'task_2',
      name: 'Last year',
      schedule_type: 'once',
      schedule_value: '2025-06-01T08:00:00Z',
      ...task,
    },
  ])
  writeTable(db, 'task_run_logs', [{ id: 1, task_id: 'task_1', status: 'success', result: 'No delays' }])
  writeTable(db, 'channels', [
    {
      id: 'channel_1',
      type: 'telegram',
      name: 'Platform 9',
      agent_id: OLD.agent,
      session_id: OLD.session,
      config: JSON.stringify({ bot_token: `${SECRET}-bot` }),
      is_active: 1,
      ...created,
    },
  ])
  writeTable(db, 'channel_task_subscriptions', [{ channel_id: 'channel_1', task_id: 'task_1' }])
  const said = (id: number, role: string, content: string) => ({
    id,
    session_id: OLD.session,
    role,
    content: JSON.stringify({
      message: { id: `m${id}`, role, status: 'success', blocks: [`b${id}`], createdAt: timeText() },
      blocks: [{ id: `b${id}`, messageId: `m${id}`, type: 'main_text', content, status: 'success' }],
    }),
    token: role === 'assistant' ? OLD.resumeToken : '',
    ...created,
  })
  writeTable(db, 'session_messages', [
    said(1, 'user', 'When do we leave?'),
    said(2, 'assistant', 'At eight in the evening.'),
    { ...said(3, 'user', ''), content: 'no JSON' },
  ])
  db.close()
}

/** Two of its pieces are equal, and the vector of the last is cut off. */
function writeKnowledge(file: string): void {
  mkdirSync(path.dirname(file), { recursive: true })
  const db = new Database(file)
  db.exec(
    'CREATE TABLE vectors (id TEXT PRIMARY KEY, pageContent TEXT, uniqueLoaderId TEXT, source TEXT, vector BLOB)',
  )
  const insert = db.prepare('INSERT INTO vectors VALUES (?, ?, ?, ?, ?)')
  const add = (id: string, text: string, loader: string, source: string, vector: number[], length = 16) =>
    insert.run(id, text, loader, source, Buffer.from(new Float32Array(vector).buffer).subarray(0, length))
  add('v1', 'The sleeper leaves at eight.', 'loader-file', oldFiles.pdf.path, [1, 0, 0, 0])
  add('v2', 'Take a blanket.', 'loader-note', '', [0, 1, 0, 0])
  add('v3', 'Take a blanket.', 'loader-a', '/home/me/trains/packing.txt', [0, 1, 0, 0])
  add('v4', 'Trains of the world', 'loader-page', 'https://example.com/trains', [0, 0, 1, 0])
  add('v5', 'Cut off', 'loader-b', '/home/me/trains/odd.txt', [0, 0, 0, 1], 6)
  db.close()
}
