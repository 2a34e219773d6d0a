import fs from 'node:fs/promises'
import path from 'node:path'

import { z } from 'zod'

import { loggerService } from '../../../core/logger'
import { CONFINED, defineFileTool, MAX_RESULTS } from './fileTool'
import { searchFiles } from './searchFiles'
import { validatePath } from './validatePath'

const logger = loggerService.withContext('Mcp:FileSystemServer')

const EXCLUSIONS = [
  ...['.git', 'node_modules', 'dist', 'build', '__pycache__'].map((name) => `--glob=!${name}/`),
  // The program's own keys, which may lie below the root.
  '--glob=!secret-keys.json*',
]

const folderField = z
  .string()
  .optional()
  .describe(
    'The directory to search. Leave it out for the workspace root; do not send "undefined" or "null".',
  )

export const globTool = defineFileTool({
  name: 'glob',
  description: `Finds files by their names, fast in trees of any size.

- Patterns such as "**/*.js" or "src/**/*.{ts,tsx}"
- "*" matches any characters, "**" any path, "{a,b}" alternatives, "?" one character
- A pattern without "/" matches files at any depth, one with "/" relative to the searched directory
- Returns absolute paths, the newest first, at most ${MAX_RESULTS}
- ${CONFINED} Without \`path\` the workspace root is searched`,
  inputSchema: z.object({
    pattern: z.string().describe('The glob pattern to match file paths against'),
    path: folderField,
  }),
  async run({ pattern, path: folder }, { baseDir, signal }) {
    const directory = await findDirectory(folder, baseDir)
    const wanted = pattern.trim()
    if (!wanted) throw new Error('Pattern cannot be empty')
    const files: string[] = []
    let isTruncated = false
    const args = ['--files', '--sortr=modified', '--follow', '--hidden', `--glob=${wanted}`, ...EXCLUSIONS]
    await searchFiles(
      directory,
      args,
      async (line) => {
        if (files.length === MAX_RESULTS) {
          isTruncated = true
          return 'enough'
        }
        const file = path.resolve(directory, line.trim())
        try {
          await validatePath(file, baseDir)
          files.push(file)
        } catch (error) {
          logger.debug('A found file is left out', { file, error })
        }
        return 'more'
      },
      signal,
    )
    if (files.length === 0) return `No files found matching pattern "${pattern}" in ${directory}`
    const note = ['', `(Results truncated to ${MAX_RESULTS} files. Consider using a more specific pattern.)`]
    return [...files, ...(isTruncated ? note : [])].join('\n')
  },
})

const MAX_COLUMNS = 500

export const grepTool = defineFileTool({
  name: 'grep',
  description: `Searches the contents of files, fast in trees of any size.

- Full regular expressions, such as "log.*Error" or "function\\s+\\w+"
- \`include\` restricts the files, for example "*.js" or "*.{ts,tsx}"
- Returns absolute file paths and line numbers with the matching lines, at most ${MAX_RESULTS}
- Binary files are skipped; node_modules, .git and dist are excluded
- ${CONFINED} Without \`path\` the workspace root is searched`,
  inputSchema: z.object({
    pattern: z.string().describe('The regular expression to search for in file contents'),
    path: folderField,
    include: z.string().optional().describe('File name pattern of the files to search'),
  }),
  async run({ pattern, path: folder, include }, { baseDir, signal }) {
    const directory = await findDirectory(folder, baseDir)
    if (!pattern) throw new Error('Pattern cannot be empty')
    const matches: string[] = []
    let isTruncated = false
    const args = [
      '--line-number',
      '--with-filename',
      '--no-heading',
      '--color=never',
      '--hidden',
      `--max-columns=${MAX_COLUMNS}`,
      '--max-columns-preview',
      ...(include?.trim() ? [`--glob=${include.trim()}`] : []),
      ...EXCLUSIONS,
      `--regexp=${pattern}`,
    ]
    const { errors } = await searchFiles(
      directory,
      args,
      async (line) => {
        if (matches.length === MAX_RESULTS) {
          isTruncated = true
          return 'enough'
        }
        matches.push(line)
        return 'more'
      },
      signal,
    )
    if (matches.length === 0 && errors) throw new Error(`Search failed: ${errors}`)
    if (matches.length === 0) return `No matches found for pattern "${pattern}" in ${directory}`
    const note = [
      '',
      `(Results truncated to ${MAX_RESULTS} matches. Consider using a more specific pattern.)`,
    ]
    return [...matches, ...(isTruncated ? note : [])].join('\n')
  },
})

async function findDirectory(folder: string | undefined, baseDir: string): Promise<string> {
  const directory = await validatePath(folder || baseDir, baseDir)
  const stats = await fs.stat(directory).catch(() => undefined)
  if (!stats) throw new Error(`Directory not found: ${directory}`)
  if (!stats.isDirectory()) throw new Error(`Path is not a directory: ${directory}`)
  return directory
}
