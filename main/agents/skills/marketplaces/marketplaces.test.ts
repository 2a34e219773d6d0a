import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import JSZip from 'jszip'
import { expect, it, onTestFinished, vi } from 'vitest'

import { downloadSkill } from './downloadSkill'
import { searchSkillMarketplaces } from './search'

const REPLIES: Record<string, unknown> = {
  'claude-plugins.dev': {
    skills: [
      {
        id: '1',
        name: 'PDF',
        namespace: 'ann',
        metadata: { repoOwner: 'ann', repoName: 'tools', directoryPath: '/skills/pdf/' },
      },
      {
        id: '2',
        name: 'tides',
        namespace: 'ann',
        metadata: { repoOwner: 'ann', repoName: 'sea' },
        sourceUrl: 'https://github.com/Ann/sea/tree/master/a%20b',
      },
      {
        id: '3',
        name: 'old',
        namespace: 'ann',
        metadata: { repoOwner: 'ann', repoName: 'sea' },
        sourceUrl: 'https://github.com/ann/sea/tree/v1/old',
      },
    ],
  },
  'skills.sh': {
    query: 'x',
    count: 1,
    skills: [{ id: 'bob/tools/pdf', skillId: 'pdf', name: 'pdf', source: 'bob/tools', installs: 3 }],
  },
  'clawhub.ai': { results: [{ slug: 'nobody' }] },
}

it('finds skills wherever one marketplace answers, each name once', async () => {
  const failed: string[] = []
  const search = (replies: Record<string, unknown>) =>
    searchSkillMarketplaces(
      ' sea ',
      async (url) => replies[new URL(url).host] ?? Promise.reject(new Error('Offline')),
      (marketplace) => failed.push(marketplace),
    )
  const found = await search(REPLIES)
  expect(found.map(({ installSource }) => installSource)).toEqual([
    'claude-plugins:ann/tools/skills/pdf',
    'claude-plugins:ann/sea/a b',
  ])
  expect(failed).toEqual(['clawhub.ai'])
  const hit = { slug: 'tides', displayName: 'Tides', summary: null, ownerHandle: 'eve' }
  const others = [{ slug: 'nobody' }, { ...hit, source: 'skills-sh', displayName: 'Elsewhere' }]
  const mixed = await search({ 'clawhub.ai': { results: [...others, { ...hit, source: 'clawhub' }] } })
  expect(mixed.map(({ installSource }) => installSource)).toEqual(['clawhub:eve/tides'])
  await expect(search({})).rejects.toThrow('No skill marketplace can be reached')
})

it('takes from a marketplace only what was asked for, and nothing that is said to do harm', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-skill-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  let header = 'name: High and low water'
  const harmless = { isSuspicious: false, isMalwareBlocked: false }
  const download = async (owner: string, moderation: object | null, source = 'clawhub:ann/tides') => {
    const detail = {
      skill: { slug: 'tides', displayName: 'Tides', summary: '' },
      owner: { handle: owner },
      moderation,
    }
    const zip = new JSZip().file('SKILL.md', `---\n${header}\n---\n`)
    const archive = await zip.generateAsync({ type: 'uint8array' })
    const fetching = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url) => {
      return (url as string).includes('/download?')
        ? new Response(archive as BodyInit)
        : Response.json(detail)
    })
    onTestFinished(() => fetching.mockRestore())
    return downloadSkill(source, mkdtempSync(path.join(folder, 'one-')), new AbortController().signal)
  }
  const refused = [
    [download('ann', { ...harmless, isMalwareBlocked: true }), 'harmful'],
    [download('ann', { ...harmless, isSuspicious: true }), 'suspicious'],
    [download('eve', null), 'did not match'],
    [download('ann', null, 'clawhub:ann/Tides'), 'did not match'],
    [download('ann', null, 'clawhub:ann/b:c'), 'Invalid clawhub identifier'],
  ] as const
  for (const [answer, message] of refused) await expect(answer).rejects.toThrow(message)
  const skill = await download('Ann', harmless)
  expect(readFileSync(path.join(skill.folder, 'SKILL.md'), 'utf8')).toContain('High and low water')
  header += '\nslug: rivers'
  await expect(download('ann', harmless)).rejects.toThrow('did not match')
})
