import fs from 'node:fs/promises'
import path from 'node:path'

import { ErrorCode } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { getErrorMessage } from '@shared/utils/errorMessage'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { RequestError } from '../../../ai/tools/toolServer'
import { atomicWriteFile } from '../../../core/atomicFiles/atomicWrite'
import { loggerService } from '../../../core/logger'

const logger = loggerService.withContext('Mcp:Memory')

/** Whatever else is said of an entity is kept with it. */
export const EntitySchema = z.looseObject({
  name: z.string(),
  entityType: z.string(),
  observations: z.array(z.string()).optional(),
})
export const RelationSchema = z.object({ from: z.string(), to: z.string(), relationType: z.string() })
const GraphSchema = z.object({ entities: z.array(EntitySchema), relations: z.array(RelationSchema) })

type GivenEntity = z.output<typeof EntitySchema>
type Entity = GivenEntity & { observations: string[] }
type Relation = z.output<typeof RelationSchema>
interface Graph {
  entities: Entity[]
  relations: Relation[]
}

/** What models have noted: things, what is known of each, and how they belong together. All of it is in one file. */
export class KnowledgeGraphManager {
  private readonly entities = new Map<string, Entity>()
  private readonly relations = new Map<string, Relation>()
  private readonly writes = new KeyedMutex()

  private constructor(private readonly file: string) {}

  static async create(file: string): Promise<KnowledgeGraphManager> {
    const manager = new KnowledgeGraphManager(file)
    await fs.mkdir(path.dirname(file), { recursive: true }).catch((error: unknown) => {
      logger.error('Failed to ensure memory path exists:', error)
      throw internal(`Failed to ensure memory path: ${getErrorMessage(error)}`)
    })
    await manager.load()
    return manager
  }

  // ---- reading ------------------------------------------------------------------------------------------------

  readGraph = (): Graph => structuredClone(this.getGraph())

  /** Upper and lower case are the same. */
  searchNodes(query: string): Graph {
    const wanted = query.toLowerCase()
    const has = (text: string) => text.toLowerCase().includes(wanted)
    return this.pick(
      ({ name, entityType, observations }) => has(name) || has(entityType) || observations.some(has),
    )
  }

  openNodes(names: readonly string[]): Graph {
    const wanted = new Set(names)
    return this.pick(({ name }) => wanted.has(name))
  }

  /** With the relations among them. */
  private pick(isWanted: (entity: Entity) => boolean): Graph {
    const entities = [...this.entities.values()].filter(isWanted)
    const names = new Set(entities.map(({ name }) => name))
    const relations = [...this.relations.values()].filter(({ from, to }) => names.has(from) && names.has(to))
    return structuredClone({ entities, relations })
  }

  // ---- changing -----------------------------------------------------------------------------------------------

  /** Answers those that were new. */
  async createEntities(given: readonly GivenEntity[]): Promise<Entity[]> {
    const created: Entity[] = []
    for (const entity of given) {
      if (this.entities.has(entity.name)) continue
      created.push(this.addEntity(entity))
    }
    if (created.length > 0) await this.persistGraph()
    return created
  }

  async createRelations(given: readonly Relation[]): Promise<Relation[]> {
    const created: Relation[] = []
    for (const relation of given) {
      const { from, to } = relation
      if (!this.entities.has(from) || !this.entities.has(to)) {
        logger.warn(`Skipping relation creation: Entity not found for relation ${from} -> ${to}`)
      } else if (!this.relations.has(keyOf(relation))) {
        created.push(this.addRelation(relation))
      }
    }
    if (created.length > 0) await this.persistGraph()
    return created
  }

  async addObservations(
    given: readonly { entityName: string; contents: readonly string[] }[],
  ): Promise<{ entityName: string; addedObservations: string[] }[]> {
    const results = given.map(({ entityName, contents }) => {
      const entity = this.entities.get(entityName)
      if (!entity) {
        throw new RequestError(ErrorCode.InvalidParams, `Entity with name ${entityName} not found`)
      }
      const known = new Set(entity.observations)
      const addedObservations = contents.filter((text) => !known.has(text))
      entity.observations.push(...addedObservations)
      return { entityName, addedObservations }
    })
    if (results.some(({ addedObservations }) => addedObservations.length > 0)) await this.persistGraph()
    return results
  }

  /** Takes their relations along. */
  async deleteEntities(names: readonly string[]): Promise<void> {
    const gone = new Set(names)
    const before = this.entities.size + this.relations.size
    for (const name of gone) this.entities.delete(name)
    for (const [key, { from, to }] of this.relations) {
      if (gone.has(from) || gone.has(to)) this.relations.delete(key)
    }
    if (this.entities.size + this.relations.size < before) await this.persistGraph()
  }

  async deleteObservations(
    given: readonly { entityName: string; observations: readonly string[] }[],
  ): Promise<void> {
    let hasChanged = false
    for (const { entityName, observations } of given) {
      const entity = this.entities.get(entityName)
      if (!entity) continue
      const left = entity.observations.filter((text) => !observations.includes(text))
      hasChanged ||= left.length < entity.observations.length
      entity.observations = left
    }
    if (hasChanged) await this.persistGraph()
  }

  async deleteRelations(given: readonly Relation[]): Promise<void> {
    const deleted = given.filter((relation) => this.relations.delete(keyOf(relation)))
    if (deleted.length > 0) await this.persistGraph()
  }

  private addEntity(entity: GivenEntity): Entity {
    const added: Entity = { ...entity, observations: [...(entity.observations ?? [])] }
    this.entities.set(added.name, added)
    return added
  }

  private getGraph = (): Graph => ({
    entities: [...this.entities.values()],
    relations: [...this.relations.values()],
  })

  private addRelation({ from, to, relationType }: Relation): Relation {
    const added = { from, to, relationType }
    this.relations.set(keyOf(added), added)
    return added
  }

  // ---- the file -----------------------------------------------------------------------------------------------

  private async load(): Promise<void> {
    try {
      const text = await fs.readFile(this.file, 'utf8').catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return ''
        throw error
      })
      if (!text.trim()) return await this.persistGraph()
      const { entities, relations } = GraphSchema.parse(await this.parse(text))
      for (const entity of entities) this.addEntity(entity)
      for (const relation of relations) this.addRelation(relation)
    } catch (error) {
      logger.error('Failed to load knowledge graph from disk:', error)
      throw internal(`Failed to load graph: ${getErrorMessage(error)}`)
    }
  }

  /** What can't be read is kept beside it, since the next change writes the file anew. */
  private async parse(text: string): Promise<unknown> {
    try {
      return JSON.parse(text)
    } catch (error) {
      logger.error('Failed to parse memory.json, initializing with empty graph:', error)
      await fs.rename(this.file, `${this.file}.damaged-${Date.now()}`)
      await this.persistGraph()
      return { entities: [], relations: [] }
    }
  }

  /** Writes what stands when its turn has come. */
  private persistGraph(): Promise<void> {
    return this.writes.runExclusive(this.file, async () => {
      try {
        await atomicWriteFile(this.file, JSON.stringify(this.getGraph(), null, 2))
      } catch (error) {
        logger.error('Failed to save knowledge graph:', error)
        throw internal(`Failed to save graph: ${getErrorMessage(error)}`)
      }
    })
  }

  /** Resolves when nothing waits to be written. */
  untilWritten = (): Promise<void> => this.writes.runExclusive(this.file, () => {})
}

const keyOf = ({ from, to, relationType }: Relation): string => JSON.stringify([from, to, relationType])
const internal = (message: string) => new RequestError(ErrorCode.InternalError, message)
