import type { agentChannelApi } from './agentChannels'
import type { agentApi } from './agents'
import type { agentSessionApi } from './agentSessions'
import type { agentTaskApi } from './agentTasks'
import type { assistantApi } from './assistants'
import type { HttpMethod } from './define'
import type { fileApi } from './files'
import type { groupApi } from './groups'
import type { jobApi } from './jobs'
import type { knowledgeApi } from './knowledge'
import type { mcpServerApi } from './mcpServers'
import type { messageApi } from './messages'
import type { miniAppApi } from './miniApps'
import type { modelApi } from './models'
import type { noteApi } from './notes'
import type { paintingApi } from './paintings'
import type { pinApi } from './pins'
import type { promptApi } from './prompts'
import type { providerApi } from './providers'
import type { searchApi } from './search'
import type { skillApi } from './skills'
import type { tagApi } from './tags'
import type { topicApi } from './topics'
import type { translateApi } from './translate'
import type { usageApi } from './usage'

/**
 * Every path of the data API with what it takes and answers, gathered from the tables of the resources. A
 * resource adds its table here and its handlers in main/data/api/handlers.ts. Types only: the schemas
 * stay out of the pages.
 */
export type DataApi = typeof agentChannelApi &
  typeof agentApi &
  typeof agentSessionApi &
  typeof agentTaskApi &
  typeof assistantApi &
  typeof fileApi &
  typeof groupApi &
  typeof jobApi &
  typeof knowledgeApi &
  typeof mcpServerApi &
  typeof messageApi &
  typeof miniAppApi &
  typeof modelApi &
  typeof noteApi &
  typeof paintingApi &
  typeof pinApi &
  typeof promptApi &
  typeof providerApi &
  typeof searchApi &
  typeof skillApi &
  typeof tagApi &
  typeof topicApi &
  typeof translateApi &
  typeof usageApi

export type DataApiPath = keyof DataApi & string

/**
 * The paths that offer a method, for the functions of the windows:
 * `useQuery<Path extends PathWith<'GET'>>(path: Path, options: { query?: QueryOf<DataApi[Path]['GET']> })`.
 */
export type PathWith<Method extends HttpMethod> = {
  [Path in DataApiPath]: Method extends keyof DataApi[Path] ? Path : never
}[DataApiPath]

/** A change of data, sent to windows so that they fetch outdated responses again. */
export interface DataChangeEffect {
  /** A path as the tables write it: "/topics/:topicId/messages". */
  endpoint: DataApiPath
  /** Parameters of that path, when only responses with these values are out of date: { topicId: "7" }. */
  params?: Readonly<Record<string, string>>
  /** "membership": entities came or went; "projection": fields of existing ones changed. */
  kind?: 'membership' | 'projection'
  /** Absent: any entity under that path. */
  entityIds?: string[]
}
