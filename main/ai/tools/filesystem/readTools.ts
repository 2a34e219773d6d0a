import type { Dirent } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { z } from 'zod'

import { CONFINED, defineFileTool, MAX_RESULTS } from './fileTool'
import { isBinaryFile } from './isBinaryFile'
import { validatePath } from './validatePath'

// ---- ls -------------------------------------------------------------------------------------------------

const MAX_DEPTH = 5
const HIDDEN_FOLDERS = new Set(['node_modules', 'dist', 'build', '__pycache__'])

interface TreeNode {
  name: string
  isDirectory: boolean
  children: TreeNode[]
}

export const lsTool = defineFileTool({
  name: 'ls',
  description: `Lists a directory as a tree.

- At most ${MAX_RESULTS} entries; with \`recursive\` at most ${MAX_DEPTH} levels deep
- Hidden files, node_modules, dist, build and __pycache__ are left out
- ${CONFINED} Without \`path\` the workspace root is listed`,
  inputSchema: z.object({
    path: z.string().optional().describe('The directory to list'),
    recursive: z.boolean().default(false).describe('List what is in its folders, too'),
  }),
  async run({ path: folder, recursive }, { baseDir }) {
    const directory = await validatePath(folder || baseDir, baseDir)
    let count = 0
    let isTruncated = false

    async function list(parent: string, depth: number): Promise<TreeNode[]> {
      const nodes: TreeNode[] = []
      for (const entry of await readEntries(parent)) {
        if (count === MAX_RESULTS) {
          isTruncated = true
          break
        }
        count += 1
        const isDirectory = entry.isDirectory()
        const goesOn = isDirectory && recursive && depth < MAX_DEPTH
        const children = goesOn ? await list(path.join(parent, entry.name), depth + 1) : []
        nodes.push({ name: entry.name, isDirectory, children })
      }
      return nodes
    }

    const nodes = await list(directory, 0)
    const tree = nodes.length > 0 ? drawTree(nodes) : ['(empty directory)']
    const note = [
      '',
      `(Results truncated to ${MAX_RESULTS} files. Consider listing a more specific directory.)`,
    ]
    return [`Directory: ${directory}`, '', ...tree, ...(isTruncated ? note : [])].join('\n')
  },
})

/** Folders first, then by name. What can't be read has none. */
async function readEntries(folder: string): Promise<Dirent[]> {
  const entries = await fs.readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries
    .filter(({ name }) => (!name.startsWith('.') || name === '.env.example') && !HIDDEN_FOLDERS.has(name))
    .toSorted((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name))
}

function drawTree(nodes: readonly TreeNode[], prefix = ''): string[] {
  return nodes.flatMap(({ name, isDirectory, children }, index) => {
    const isLast = index === nodes.length - 1
    const line = `${prefix}${isLast ? '└── ' : '├── '}${isDirectory ? '📁' : '📄'} ${name}`
    return [line, ...drawTree(children, prefix + (isLast ? '    ' : '│   '))]
  })
}

// ---- read -----------------------------------------------------------------------------------------------

const DEFAULT_LINES = 2000
const MAX_LINE_LENGTH = 2000
const MAX_FILE_BYTES = 64 * 1024 ** 2

export const readTool = defineFileTool({
  name: 'read',
  description: `Reads a text file with line numbers.

- ${DEFAULT_LINES} lines from the beginning, or a window of them with \`offset\` and \`limit\`
- Lines longer than ${MAX_LINE_LENGTH} characters are cut
- Binary files are refused
- ${CONFINED}`,
  inputSchema: z.object({
    file_path: z.string().describe('The file to read'),
    offset: z.number().optional().describe('First line to read, from 1 on'),
    limit: z.number().optional().describe(`Number of lines to read, ${DEFAULT_LINES} when left out`),
  }),
  async run({ file_path: requested, offset, limit }, { baseDir }) {
    const file = await validatePath(requested, baseDir)
    const { size } = await findFile(file, requested)
    if (size > MAX_FILE_BYTES)
      throw new Error(`File is too large to read: ${requested}. Use grep to search it.`)
    if (await isBinaryFile(file)) throw new Error(`Cannot read binary file: ${requested}`)
    const lines = (await fs.readFile(file, 'utf8')).split(/\r?\n/)
    const start = (offset || 1) - 1
    const count = limit || DEFAULT_LINES
    if (start < 0 || start >= lines.length) {
      throw new Error(`Invalid offset: ${start + 1}. File has ${lines.length} lines.`)
    }
    const end = Math.min(start + count, lines.length)
    const shown = lines.slice(start, end).map((line, index) => {
      const text = line.length > MAX_LINE_LENGTH ? `${line.slice(0, MAX_LINE_LENGTH)}...` : line
      return `${String(start + index + 1).padStart(6)}\t${text}`
    })
    const isWindow = start > 0 || count < lines.length
    const rest = lines.length - end
    return [
      `File: ${path.relative(baseDir, file)}`,
      ...(isWindow ? [`Lines ${start + 1} to ${end} of ${lines.length}`] : []),
      '',
      ...shown,
      ...(rest > 0 ? ['', `(${rest} more lines not shown)`] : []),
    ].join('\n')
  },
})

export async function findFile(file: string, requested: string) {
  const stats = await fs.stat(file).catch(() => undefined)
  if (!stats) throw new Error(`File not found: ${requested}`)
  if (!stats.isFile()) throw new Error(`Path is not a file: ${requested}`)
  return stats
}
