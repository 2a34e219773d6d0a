import fs from 'node:fs/promises'
import path from 'node:path'

import { askProgram } from '@runtime/desktop/askProgram'
import { isRecord } from '@shared/utils/isRecord'

import { isPathInside, isThere, normalizeForComparison, readOrNull } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { findExecutableInEnv } from '../../services/environment/executables'
import { isIllegible, joinUnshortened, LinkSearch } from './linksOut'

const logger = loggerService.withContext('RepositoryTraps')

/** Settings of git that name a program, which it runs although it is only to look. */
const PROGRAMS =
  /^(?:core\.(?:fsmonitor|alternaterefscommand)|diff\.external|diff\..*\.(?:command|textconv)|(?:filter|lfs\.extension)\..*\.(?:clean|smudge|process)|gpg\.(?:.*\.)?program|hook\..*\.command|merge\..*\.driver)$/s
/** Programs and ways by which it fetches. To look, it does so where a part of the history was left out. */
const FETCHING =
  /^(?:core\.(?:sshcommand|gitproxy|askpass)|credential\..*helper|remote\..*\.(?:uploadpack|vcs)|url\..*\.insteadof|http\..*)$/s
const SERVER = /^(?:(?:https?|ssh|git):\/\/|[\w.@-]{2,}:(?!:))/
/** Settings that name a file, whose text it may repeat. */
const TEXTS = /^(?:blame\.ignorerevsfile|core\.attributesfile|mailmap\.file|include(?:if\..*)?\.path)$/s
/** Runs as soon as git has looked at a file whose time has changed, as after unpacking. */
const HOOK = 'hooks/post-index-change'
const ELSEWHERE = ['files or a history elsewhere']
/** Each costs some processes, at every command. */
const MOST_SUBMODULES = 300

/**
 * What makes git run programs, or read folders elsewhere, in this repository alone: one that somebody has sent would do so
 * when an agent asks for its state. What the person has set for all repositories is their own.
 */
export async function findRepositoryTraps(folder: string): Promise<string[]> {
  const git = (await findExecutableInEnv('git')) ?? 'git'
  const env = { ...process.env, GIT_NO_LAZY_FETCH: '1' }
  const ask = (place: string, ...args: string[]) =>
    askProgram(git, ['-C', place, '-c', 'core.fsmonitor=false', ...args], { env, maxBuffer: Infinity })
  return search(folder, ask).catch((error: unknown) => {
    logger.warn('A repository could not be judged', { folder, error })
    return ELSEWHERE
  })
}

type AskGit = (place: string, ...args: string[]) => Promise<string>

/** Git has no answer. What only takes it too long here it may still do for an agent, who can wait longer. */
function giveNothing(error: unknown): string {
  if (isRecord(error) && error['signal']) throw error
  return ''
}

async function search(place: string, ask: AskGit): Promise<string[]> {
  const [settings, folders, top] = await Promise.all([
    readSettings(place, ask),
    ask(place, 'rev-parse', '--absolute-git-dir', '--git-common-dir').catch(giveNothing),
    ask(place, 'rev-parse', '--show-toplevel').catch(giveNothing),
  ])
  const programs = [
    ...settings.filter(({ name, value }) => PROGRAMS.test(name) && !/^(?:true|false|)$/.test(value)),
    ...findFetching(settings),
  ].map(({ name }) => name)
  if (programs.length > 0 || !folders) return programs // Or there is no repository, or no git.
  const [history, shared, ...more] = folders.split('\n')
  if (more.length > 1) return ELSEWHERE // There are several lines in one name.
  const repository = { history: history!, shared: path.resolve(place, shared!), top: readLine(top) }
  if (await readsElsewhere(repository, settings)) return ELSEWHERE
  if (!top) return [] // It keeps no files.
  if (await leadsElsewhere(repository, ask)) return ELSEWHERE
  const hook = path.resolve(
    repository.top,
    readLine(await ask(repository.top, 'rev-parse', '--git-path', HOOK)),
  )
  if (isThere(hook) || isThere(`${hook}.exe`)) return [HOOK]
  // Git asks those for their state, too, and they have settings of their own.
  const submodules = await listSubmodules(repository, ask)
  if (submodules.some(isIllegible)) return ELSEWHERE
  if (submodules.length > MOST_SUBMODULES) return [`more than ${MOST_SUBMODULES} submodules`]
  return (await Promise.all(submodules.map((submodule) => search(submodule, ask)))).flat()
}

/** Names may end with blanks. */
const readLine = (said: string): string => said.replace(/\r?\n$/, '')

// ---- its settings -------------------------------------------------------------------------------------------

interface Setting {
  /** In small letters, but for the part that the repository has named. */
  name: string
  value: string
  /** The file in which it stands, as git names it from the top. */
  origin: string
}

async function readSettings(place: string, ask: AskGit): Promise<Setting[]> {
  const said = await ask(place, 'config', '--list', '--show-scope', '--show-origin', '-z').catch(giveNothing)
  const fields = said.split('\0')
  const settings: Setting[] = []
  for (let index = 0; index + 2 < fields.length; index += 3) {
    const [scope, origin, setting] = fields.slice(index, index + 3) as [string, string, string]
    const [name, ...value] = setting.split('\n')
    if (scope === 'local' || scope === 'worktree')
      settings.push({ name: name!, value: value.join('\n'), origin: origin.replace(/^file:/, '') })
  }
  return settings
}

/** What fetching would run or read, where looking may lead to it. */
function findFetching(settings: readonly Setting[]): Setting[] {
  const partial = settings.filter(({ name }) =>
    /^(?:extensions\.partialclone|remote\..*\.promisor)$/s.test(name),
  )
  const isFromServer = ({ name, value }: Setting) => {
    const remote = name.startsWith('remote.') ? name.slice('remote.'.length, -'.promisor'.length) : value
    const addresses = settings.filter((setting) => setting.name === `remote.${remote}.url`)
    return addresses.length > 0 && addresses.every((address) => SERVER.test(address.value))
  }
  if (partial.length === 0) return []
  return [
    ...settings.filter(({ name }) => FETCHING.test(name)),
    ...partial.filter((setting) => !isFromServer(setting)),
  ]
}

// ---- its files ----------------------------------------------------------------------------------------------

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
  if (await ask(top, 'config', 'core.worktree').catch(giveNothing)) return false
  const known = await readOrNull(path.join(history, 'gitdir'))
  return !known || !(await isSame(path.resolve(history, known.trim()), entry))
}

/** Whether git takes texts or a part of the history from outside, and repeats them. */
async function readsElsewhere(repository: Repository, settings: readonly Setting[]): Promise<boolean> {
  const { history, shared } = repository
  const top = repository.top || history
  const named = settings.filter(({ name }) => TEXTS.test(name))
  // Signs at its beginning stand for folders that only git knows. Other histories may lead to further ones.
  if (named.some(({ value }) => /^[~%:]/.test(value))) return true
  if (await readOrNull(path.join(shared, 'objects/info/alternates'))) return true
  const texts = named.map(({ name, value, origin }) =>
    joinUnshortened(name.startsWith('include') ? path.dirname(joinUnshortened(top, origin)) : top, value),
  )
  const links = await Promise.all([...new Set([history, shared])].map(listLinks))
  const search = await LinkSearch.open([history, shared, top])
  const found = await Promise.all([...texts, ...links.flat()].map((target) => search.follow(top, target)))
  return found.some((outside) => outside !== undefined)
}

/** Those that git follows in a history. Single objects have names that nobody guesses. */
async function listLinks(history: string): Promise<string[]> {
  const list = async (folder: string, recursive = false) => {
    const entries = await fs
      .readdir(path.join(history, folder), { withFileTypes: true, recursive })
      .catch(() => [])
    return entries.flatMap((entry) => (entry.isSymbolicLink() ? path.join(entry.parentPath, entry.name) : []))
  }
  const shallow = ['', 'info', 'objects', 'objects/info', 'objects/pack'].map((folder) => list(folder))
  return (await Promise.all([...shallow, list('refs', true), list('logs', true)])).flat()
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
  return folders.filter((folder, index) => isThere[index] || isIllegible(folder))
}
