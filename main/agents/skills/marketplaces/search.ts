import { z } from 'zod'

import type { SkillSearchResult } from '@shared/ipc/skills'

import { getRepositoryUrl, GITHUB, normalizeDirectoryPath } from './repositories'

interface Marketplace {
  /** Begins the sources of its skills, as in "clawhub:owner/pdf". */
  id: string
  host: string
  /** Takes the encoded query. */
  searchPath(query: string): string
  read(reply: unknown): SkillSearchResult[]
}

const number = z.number().optional()
const text = z.string().nullish()

/** One odd hit takes nothing from the others; where none can be read, the marketplace has changed. */
const hitsOf = <Hit extends z.ZodType>(schema: Hit) =>
  z.array(z.unknown()).transform((found, context): z.output<Hit>[] => {
    const read = found.map((hit) => schema.safeParse(hit))
    const hits = read.flatMap(({ success, data }) => (success ? [data] : []))
    if (hits.length > 0 || found.length === 0) return hits
    context.issues.push({ code: 'custom', message: String(read[0]!.error), input: found })
    return z.NEVER
  })

const ClaudePluginsSchema = z.object({
  skills: hitsOf(
    z.object({
      id: z.string(),
      name: z.string(),
      namespace: z.string(),
      sourceUrl: text,
      description: text,
      author: text,
      stars: number,
      installs: number,
      metadata: z
        .object({
          repoOwner: z.string().optional(),
          repoName: z.string().optional(),
          directoryPath: z.string().optional(),
        })
        .nullish(),
    }),
  ),
})

const SkillsShSchema = z.object({
  skills: hitsOf(z.object({ id: z.string(), name: z.string(), source: z.string(), installs: z.number() })),
})

const ClawhubSchema = z.object({
  results: hitsOf(
    z.object({
      slug: z.string(),
      displayName: z.string(),
      summary: text,
      ownerHandle: text,
      /** Whose skill it is: it lists those of another marketplace, too. */
      source: text,
    }),
  ),
})

export const CLAUDE_PLUGINS: Marketplace = {
  id: 'claude-plugins',
  host: 'claude-plugins.dev',
  searchPath: (query) => `/api/skills?q=${query}&limit=20`,
  read(reply) {
    return ClaudePluginsSchema.parse(reply).skills.flatMap((skill) => {
      const { repoOwner: owner, repoName: repo, directoryPath } = skill.metadata ?? {}
      if (!owner || !repo) return []
      const folder =
        normalizeDirectoryPath(directoryPath) ||
        getDirectoryPathFromGithubTreeUrl(skill.sourceUrl ?? '', owner, repo)
      if (!folder) return []
      return {
        slug: skill.id,
        name: skill.name,
        description: skill.description ?? null,
        author: skill.author ?? skill.namespace,
        stars: skill.stars ?? 0,
        downloads: skill.installs ?? 0,
        sourceRegistry: this.host,
        sourceUrl: skill.sourceUrl ?? `${getRepositoryUrl(owner, repo)}/tree/main/${folder}`,
        installSource: `${this.id}:${owner}/${repo}/${folder}`,
      }
    })
  },
}

export const SKILLS_SH: Marketplace = {
  id: 'skills.sh',
  host: 'skills.sh',
  searchPath: (query) => `/api/search?q=${query}&limit=20`,
  read(reply) {
    return SkillsShSchema.parse(reply).skills.map(({ id, name, source, installs }) => ({
      slug: id,
      name,
      description: null,
      author: source.split('/')[0]!,
      stars: 0,
      downloads: installs,
      sourceRegistry: this.host,
      sourceUrl: `https://${this.host}/${id}`,
      installSource: `${this.id}:${id}`,
    }))
  },
}

export const CLAWHUB: Marketplace = {
  id: 'clawhub',
  host: 'clawhub.ai',
  searchPath: (query) => `/api/v1/search?q=${query}`,
  read(reply) {
    return ClawhubSchema.parse(reply).results.flatMap(
      ({ slug, displayName, summary, ownerHandle, source }) => {
        // The others are found where they come from.
        if (!ownerHandle || (source && source !== this.id)) return []
        return {
          slug,
          name: displayName,
          description: summary ?? null,
          author: ownerHandle,
          stars: 0,
          downloads: 0,
          sourceRegistry: this.host,
          sourceUrl: getClawhubPage(ownerHandle, slug),
          installSource: `${this.id}:${ownerHandle}/${slug}`,
        }
      },
    )
  },
}

export const getClawhubPage = (owner: string, slug: string): string =>
  `https://${CLAWHUB.host}/${owner}/skills/${slug}`

/** Of two skills with one name the first is shown. */
const MARKETPLACES = [CLAUDE_PLUGINS, SKILLS_SH, CLAWHUB]

/** Fails only when no marketplace answers. */
export async function searchSkillMarketplaces(
  query: string,
  fetchJson: (url: string) => Promise<unknown>,
  onSourceFailure?: (marketplace: string, error: unknown) => void,
): Promise<SkillSearchResult[]> {
  const wanted = query.trim()
  if (!wanted) return []
  const answers = await Promise.allSettled(
    MARKETPLACES.map(async (marketplace) => {
      const { host, searchPath } = marketplace
      const reply = await fetchJson(`https://${host}${searchPath(encodeURIComponent(wanted))}`)
      try {
        return marketplace.read(reply)
      } catch (cause) {
        throw new Error(`Invalid ${host} search response`, { cause })
      }
    }),
  )
  const found = new Map<string, SkillSearchResult>()
  for (const [index, answer] of answers.entries()) {
    if (answer.status === 'rejected') onSourceFailure?.(MARKETPLACES[index]!.host, answer.reason)
    else {
      for (const skill of answer.value) {
        const name = skill.name.toLowerCase()
        if (!found.has(name)) found.set(name, skill)
      }
    }
  }
  if (answers.every(({ status }) => status === 'rejected')) {
    throw new Error('No skill marketplace can be reached')
  }
  return [...found.values()]
}

/** Nothing unless the address shows the main branch of just this repository. */
function getDirectoryPathFromGithubTreeUrl(address: string, owner: string, repo: string): string {
  const url = URL.parse(address)
  if (url?.host !== GITHUB) return ''
  try {
    const [first, second, tree, branch, ...folder] = url.pathname.slice(1).split('/').map(decodeURIComponent)
    const isRepository = `${first}/${second}`.toLowerCase() === `${owner}/${repo}`.toLowerCase()
    const isMain = tree === 'tree' && (branch === 'main' || branch === 'master')
    return isRepository && isMain ? normalizeDirectoryPath(folder.join('/')) : ''
  } catch {
    return '' // A segment that doesn't decode.
  }
}
