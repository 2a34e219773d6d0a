import fs from 'node:fs/promises'
import path from 'node:path'

import { askProgram } from '@runtime/desktop/askProgram'

import { isPathInside, normalizeForComparison, readOrNull } from '../../core/fs'
import { findExecutableInEnv } from '../../services/environment/executables'

/** Settings of git that name a program, which it runs although it is only to look. */
const PROGRAMS = String.raw`^(core\.fsmonitor|diff\.(external|.*\.(command|textconv))|filter\..*\.(clean|process)|gpg\.(.*\.)?program)$`
/** Each costs some processes, at every command. */
const MOST_SUBMODULES = 300

/**
 * What makes git run programs, or read folders elsewhere, in this repository alone: one that somebody has sent would do so
 * when an agent asks for its state. What the person has set for all repositories is their own.
 */
export async function findRepositoryTraps(folder: string): Promise<string[]> {
  const git = (await findExecutableInEnv('git')) ?? 'git'
  return search(folder, (place, ...args) =>
    askProgram(git, ['-C', place, '-c', 'core.fsmonitor=false', ...args], { maxBuffer: Infinity }),
  )
}

type AskGit = (place: string, ...args: string[]) => Promise<string>

async function search(place: string, ask: AskGit): Promise<string[]> {
  const [found, folders, top] = await Promise.all([
    ask(place, 'config', '--show-scope', '--get-regexp', PROGRAMS).catch(() => ''), // There are none.
    ask(place, 'rev-parse', '--absolute-git-dir', '--git-common-dir').catch(() => ''),
    ask(place, 'rev-parse', '--show-toplevel').catch(() => ''),
  ])
  const programs = [...found.matchAll(/^(?:local|worktree)\t(\S+) ?(.*)$/gm)].flatMap(([, name, value]) =>
    /^(?:true|false|)$/.test(value!) ? [] : name!,
  )
  // Without a top it keeps no files, or there is no repository, or no git.
  if (programs.length > 0 || !top) return programs
  const [history, shared] = folders.trimEnd().split('\n')
  const repository = { history: history!, shared: path.resolve(place, shared!), top: top.trimEnd() }
  if (await leadsElsewhere(repository, ask)) return ['files or a history elsewhere']
  // Git asks those for their state, too, and they have settings of their own.
  const submodules = await listSubmodules(repository, ask)
  if (submodules.length > MOST_SUBMODULES) return [`more than ${MOST_SUBMODULES} submodules`]
  return (await Promise.all(submodules.map((submodule) => search(submodule, ask)))).flat()
}

interface Repository {
  history: string
  /** The history that several work trees have in common. */
  shared: string
  top: string
}

/** Whether settings or links make git take the files or the history of another folder for those of this one. */
async function leadsElsewhere({ history, shared, top }: Repository, ask: AskGit): Promise<boolean> {
  if (!isPathInside(await fs.realpath(history), await fs.realpath(shared))) return true
  const entry = path.join(top, '.git')
  const kind = await fs.lstat(entry).catch(() => undefined)
  if (kind?.isDirectory()) return !(await isSame(entry, history))
  if (!kind?.isFile()) return true
  // That of a submodule, or of one work tree among several: the history has to know it, too.
  const [, target = ''] = /^gitdir: (.*)$/m.exec(await fs.readFile(entry, 'utf8')) ?? []
  if (!(await isSame(path.resolve(top, target), history))) return true
  if (await ask(top, 'config', 'core.worktree').catch(() => '')) return false
  const known = await readOrNull(path.join(history, 'gitdir'))
  return !known || !(await isSame(path.resolve(history, known.trim()), entry))
}

async function isSame(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([one, other].map((target) => fs.realpath(target).catch(() => '')))
  return first !== '' && normalizeForComparison(first!) === normalizeForComparison(second!)
}

async function listSubmodules({ top }: Repository, ask: AskGit): Promise<string[]> {
  const files = await ask(top, 'ls-files', '--stage', '-z')
  const folders = [...files.matchAll(/(?:^|\0)160000 [^\t]*\t([^\0]+)/g)].map(([, name]) =>
    path.join(top, name!),
  )
  const isThere = await Promise.all(
    folders.map((folder) => fs.lstat(path.join(folder, '.git')).then(Boolean, () => false)),
  )
  return folders.filter((_, index) => isThere[index])
}
