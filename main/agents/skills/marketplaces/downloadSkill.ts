import fs from 'node:fs/promises'
import path from 'node:path'

import { z } from 'zod'

import { PROGRAM_NAME } from '../../../core/program'
import { loggerService } from '../../../core/logger'
import { extractZip, MAX_ZIP_BYTES } from '../extractZip'
import { findDescriptor } from '../skillFolders'
import { parseSkillMetadata } from '../skillMetadata'
import {
  cloneRepository,
  getRepositoryUrl,
  normalizeDirectoryPath,
  resolveSkillDirectory,
  validateRepositorySkillDirectory,
} from './repositories'
import { CLAUDE_PLUGINS, CLAWHUB, getClawhubPage, SKILLS_SH } from './search'

const logger = loggerService.withContext('SkillMarketplaces')

const ANSWER_TIMEOUT_MS = 30_000
const DOWNLOAD_TIMEOUT_MS = 300_000

interface DownloadedSkill {
  folder: string
  sourceUrl: string
  /** Tells the marketplace, which counts. */
  reportInstall?(): void
}

type Download = (identifier: string, temporary: string, signal: AbortSignal) => Promise<DownloadedSkill>

/** Fetches a skill of a marketplace into a temporary folder: "clawhub:owner/pdf". */
export function downloadSkill(
  installSource: string,
  temporary: string,
  signal: AbortSignal,
): Promise<DownloadedSkill> {
  const colon = installSource.indexOf(':')
  const download = DOWNLOADS.get(installSource.slice(0, Math.max(colon, 0)))
  if (!download) throw new Error(`Unknown install source: ${installSource}`)
  return download(installSource.slice(colon + 1), temporary, signal)
}

const NAME = /^(?!\.\.?$)[\w.-]+$/

const fromClaudePlugins: Download = async (identifier, temporary, signal) => {
  const [owner = '', repo = '', ...segments] = identifier.split('/')
  const isFolder =
    segments.length > 0 && segments.every((segment) => /^(?!\.\.?$)(?!\s)[^\\\0]+(?<!\s)$/.test(segment))
  if (!NAME.test(owner) || !NAME.test(repo) || !isFolder) {
    throw new Error(`Invalid ${CLAUDE_PLUGINS.id} identifier: ${identifier}`)
  }
  const directoryPath = segments.join('/')
  const repository = getRepositoryUrl(owner, repo)
  const clone = path.join(temporary, 'repository')
  await cloneRepository(repository, clone, signal)
  const report = `https://${CLAUDE_PLUGINS.host}/api/skills/${owner}/${repo}/${encodeURIComponent(segments.at(-1)!)}/install`
  return {
    folder: await resolveSkillDirectory(clone, { directoryPath }),
    sourceUrl: `${repository}/tree/main/${directoryPath}`,
    reportInstall: () =>
      void ask(report, { method: 'POST' }).catch((error: unknown) =>
        logger.warn('Failed to report install', { error }),
      ),
  }
}

const fromSkillsSh: Download = async (identifier, temporary, signal) => {
  const [owner = '', repo = '', name, ...rest] = identifier.split('/')
  if (!NAME.test(owner) || !NAME.test(repo) || !name || rest.length > 0) {
    throw new Error(`Invalid ${SKILLS_SH.id} identifier: ${identifier}`)
  }
  const sourceUrl = getRepositoryUrl(owner, repo)
  const clone = path.join(temporary, 'repository')
  await cloneRepository(sourceUrl, clone, signal)
  return { folder: await resolveSkillDirectory(clone, { name }), sourceUrl }
}

const DetailSchema = z.object({
  skill: z.object({ slug: z.string(), displayName: z.string(), summary: z.string().nullish() }),
  owner: z.object({ handle: z.string() }).nullable(),
  moderation: z.object({ isSuspicious: z.boolean(), isMalwareBlocked: z.boolean() }).nullable(),
})

const fromClawhub: Download = async (identifier, temporary, signal) => {
  const [owner = '', slug = '', ...rest] = identifier.split('/')
  if (!NAME.test(owner) || !NAME.test(slug) || rest.length > 0) {
    throw new Error(`Invalid ${CLAWHUB.id} identifier: ${identifier}`)
  }
  const api = `https://${CLAWHUB.host}/api/v1`
  const detail = await ask(`${api}/skills/${slug}?ownerHandle=${owner}`, { signal })
  if (!detail.ok) throw new Error(`clawhub detail failed: HTTP ${detail.status}`)
  const read = DetailSchema.safeParse(await detail.json().catch(() => undefined))
  if (!read.success) throw new Error('clawhub detail returned invalid metadata')
  const { skill, owner: author, moderation } = read.data
  if (skill.slug !== slug || author?.handle.toLowerCase() !== owner.toLowerCase()) {
    throw new Error(`clawhub detail did not match the requested skill: ${identifier}`)
  }
  if (moderation?.isMalwareBlocked)
    throw new Error(`clawhub has found harmful code in this skill: ${identifier}`)
  if (moderation?.isSuspicious) throw new Error(`clawhub calls this skill suspicious: ${identifier}`)

  const answer = await ask(`${api}/download?slug=${slug}&ownerHandle=${owner}`, {
    signal,
    timeout: DOWNLOAD_TIMEOUT_MS,
  })
  if (!answer.ok) throw new Error(`clawhub download failed: HTTP ${answer.status}`)
  const isElsewhere = answer.headers.get('content-type')?.includes('json')
  const folder = isElsewhere
    ? await cloneSkill(await answer.json(), temporary, signal)
    : await unpackSkill(answer, temporary, identifier)
  // Its name is for people, and may be another one.
  const { slug: ownSlug = slug } = await parseSkillMetadata(folder, { calculateSize: false })
  if (ownSlug.toLowerCase() !== slug.toLowerCase()) {
    throw new Error(`clawhub archive did not match the requested skill: ${identifier}`)
  }
  return { folder, sourceUrl: getClawhubPage(owner, slug) }
}

async function unpackSkill(answer: Response, temporary: string, identifier: string): Promise<string> {
  const archive = path.join(temporary, 'skill.zip')
  await save(answer, archive)
  const folder = path.join(temporary, 'skill')
  await fs.mkdir(folder)
  await extractZip(archive, folder)
  if (await findDescriptor(folder)) return validateRepositorySkillDirectory(folder, folder)
  throw new Error(`No SKILL.md found at the clawhub archive root: ${identifier}`)
}

/** A skill on GitHub, by the commit that was looked through for harmful code. Git gets both names as they are. */
const ElsewhereSchema = z.object({
  repo: z.string().regex(/^(?:https:\/\/github\.com\/)?[\w.-]+\/[\w.-]+$/),
  commit: z.string().regex(/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/),
  path: z.string().nullish(),
})

async function cloneSkill(reply: unknown, temporary: string, signal: AbortSignal): Promise<string> {
  const read = ElsewhereSchema.safeParse(reply)
  if (!read.success) throw new Error('clawhub names no repository that can be had')
  const { repo, commit, path: directoryPath } = read.data
  const [name = '', owner = ''] = repo
    .replace(/\.git$/, '')
    .split('/')
    .toReversed()
  if (!NAME.test(owner) || !NAME.test(name)) throw new Error(`clawhub names an invalid repository: ${repo}`)
  const clone = path.join(temporary, 'repository')
  await cloneRepository(getRepositoryUrl(owner, name), clone, signal, commit)
  return resolveSkillDirectory(clone, { directoryPath: normalizeDirectoryPath(directoryPath ?? '') })
}

const DOWNLOADS: ReadonlyMap<string, Download> = new Map([
  [CLAUDE_PLUGINS.id, fromClaudePlugins],
  [SKILLS_SH.id, fromSkillsSh],
  [CLAWHUB.id, fromClawhub],
])

async function save(answer: Response, file: string): Promise<void> {
  await using output = await fs.open(file, 'wx')
  let size = 0
  for await (const chunk of answer.body ?? []) {
    size += chunk.length
    if (size > MAX_ZIP_BYTES) throw new Error(`ZIP too large: ${size} bytes exceeds ${MAX_ZIP_BYTES}`)
    await output.writeFile(chunk)
  }
}

/** For `searchSkillMarketplaces`. */
export async function fetchJson(url: string): Promise<unknown> {
  const answer = await ask(url)
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
  return answer.json()
}

const ask = (
  url: string,
  {
    method,
    signal,
    timeout = ANSWER_TIMEOUT_MS,
  }: { method?: string; signal?: AbortSignal; timeout?: number } = {},
): Promise<Response> =>
  fetch(url, {
    method,
    headers: { 'User-Agent': PROGRAM_NAME },
    signal: AbortSignal.any([AbortSignal.timeout(timeout), ...(signal ? [signal] : [])]),
  })
