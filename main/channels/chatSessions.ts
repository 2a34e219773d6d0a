import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'

import type { AgentSession } from '@shared/data/agent'
import { cutAtWord } from '@shared/utils/cutAtWord'

import { t } from '../core/i18n'
import { application } from '../core/application'
import { agentChannelService } from '../data/channel/AgentChannelService'
import { agentSessionService } from '../data/agent/AgentSessionService'
import { extensionOf } from '../core/mimeTypes'
import type { ChannelMedia } from './ChannelAdapter'
import { asPlainName } from './content/externalContent'

/** Each chat has a session of its own: nobody hears what was said in another one. */
export const resolveSession = (channelId: string, chatId: string, userName: string): AgentSession =>
  findSession(channelId, chatId) ?? createChatSession(channelId, chatId, userName)

function findSession(channelId: string, chatId: string): AgentSession | undefined {
  const id = agentChannelService.findChatSessionId(channelId, chatId)
  const session = id === undefined ? undefined : agentSessionService.getById(id)
  // The channel may have been given to another agent.
  return session?.agentId === agentChannelService.getChannel(channelId)?.agentId ? session : undefined
}

export function createChatSession(channelId: string, chatId: string, userName: string): AgentSession {
  const { agentId = null, workspace } = agentChannelService.getChannel(channelId) ?? {}
  if (!agentId || !workspace) throw new Error(`Channel not found: ${channelId}`)
  const name = t('channels.session', { name: asPlainName(userName) || chatId })
  const session = agentSessionService.create({ agentId, name, workspace })
  agentChannelService.linkChatSession(channelId, chatId, session.id)
  return session
}

// ---- commands -------------------------------------------------------------------------------------------

/** Platforms with a menu of commands show these. */
export const listSlashCommands = () =>
  ['new', 'compact', 'help', 'whoami'].map((name) => ({ name, description: t(`channels.commands.${name}`) }))

/** Those of the agent's program are known once it has run. */
function listProgramCommands(channelId: string, chatId: string) {
  const session = findSession(channelId, chatId)
  const cache = application.get('CacheService')
  return (session && cache.getShared(`agent.session.slash_commands.${session.id}`)) ?? []
}

export const findProgramCommand = (channelId: string, chatId: string, name: string): boolean =>
  name === 'compact' || listProgramCommands(channelId, chatId).some((command) => command.name === name)

export function describeCommands(channelId: string, chatId: string): string {
  const own = listSlashCommands()
  const names = new Set(own.map(({ name }) => name))
  const others = listProgramCommands(channelId, chatId).filter(({ name }) => !names.has(name))
  const lines = [...own, ...others].map(
    // Those of skills are written for models, at length.
    ({ name, description }) => `/${name} - ${cutAtWord(description.split(/\n|(?<=\.)\s/, 1)[0]!, 80)}`,
  )
  return [t('channels.help'), '', ...lines].join('\n')
}

// ---- files ----------------------------------------------------------------------------------------------

/** Into the workspace, where the agent can read them; answers their paths in it. */
export async function saveMedia(
  workspace: string,
  { images = [], files = [] }: ChannelMedia,
): Promise<string[]> {
  const named = [
    ...images.map(({ data, media_type }) => {
      const extension = extensionOf(media_type) ?? 'png'
      return { data, folder: 'channel-images', name: `${crypto.randomUUID().slice(0, 8)}.${extension}` }
    }),
    ...files.map(({ data, filename }) => ({ data, folder: 'channel-files', name: safeNameOf(filename) })),
  ]
  return Promise.all(
    named.map(async ({ data, folder, name }, index) => {
      const relative = path.join('.zentri-studio', folder, `${Date.now() + index}-${name}`)
      const file = path.join(workspace, relative)
      await mkdir(path.dirname(file), { recursive: true })
      await writeFile(file, data, { encoding: 'base64', flag: 'wx' })
      return relative
    }),
  )
}

/** Long names are refused by file systems; their end says what the file is. */
const safeNameOf = (name: string): string =>
  Buffer.from(name.replace(/[\\/:*?"<>|\p{C}]/gu, '_'))
    .subarray(-200) // They count bytes, and a character that is cut in two is left out.
    .toString()
    .replace(/^\uFFFD+/, '')
