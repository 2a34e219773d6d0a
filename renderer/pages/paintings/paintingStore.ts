import { useSyncExternalStore } from 'react'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { isAbortError } from '@renderer/services/errors'
import { keepText } from '@renderer/services/keepText'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import { paintingGenerate } from './generation/generate'
import { PaintingGenerateError, presentPaintingGenerateError } from './generation/paintingErrors'
import {
  createDraft,
  idsOf,
  inTurn,
  type PaintingData,
  type PaintingFile,
  resolveFiles,
  savePainting,
} from './records/painting'

const logger = loggerService.withContext('PaintingStore')

/**
 * The painting that the page shows, and those that models are drawing. It stands outside of the page: a picture
 * comes while another tab or painting is in front, and belongs to the painting that it was started for.
 */
interface PaintingState {
  current: PaintingData
  runs: ReadonlyMap<string, { painting: PaintingData; controller: AbortController }>
}

/** The prompt of a new painting, for the next start. */
const KEPT_PROMPT = 'zentri.painting.prompt'

let state: PaintingState = {
  current: {
    ...createDraft({ providerId: '', model: undefined }),
    prompt: localStorage.getItem(KEPT_PROMPT) ?? '',
  },
  runs: new Map(),
}
/** A painting has no record before its first picture. Who looks at another one meanwhile comes back to it here. */
let draft: PaintingData | undefined
/** What was changed of paintings that are left, until it is stored. */
const unsaved = new Map<string, Partial<PaintingData>>()
const listeners = new Set<() => void>()

function update(change: Partial<PaintingState>): void {
  state = { ...state, ...change }
  const { current, runs } = state
  if (!current.persistedAt && !runs.has(current.id)) draft = current
  keepText(KEPT_PROMPT, (current.persistedAt ? draft : current)?.prompt)
  for (const listener of listeners) listener()
}

export const usePaintingState = (): PaintingState =>
  useSyncExternalStore(
    (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    () => state,
  )

export const changePainting = (change: Partial<PaintingData>): void =>
  update({ current: { ...state.current, ...change } })

// Who closes the window leaves the painting as well.
window.addEventListener('beforeunload', () => {
  savePainting(state.current).catch((error: unknown) =>
    logger.error('The last changes of a painting could not be stored', error as Error),
  )
})

export const showNewPainting = (defaults: Parameters<typeof createDraft>[0]): Promise<void> =>
  showPainting(draft ?? createDraft(defaults))

/** At once: what is typed from now on belongs to it. */
export async function showPainting(next: PaintingData): Promise<void> {
  const { current } = state
  if (next.id === current.id) return
  const isRunning = state.runs.get(next.id)?.painting
  replacePainting({ ...(next.persistedAt ? next : (isRunning ?? next)), ...unsaved.get(next.id) })
  void leave(current)
  await refreshFiles(next.id)
}

/** What can't be stored is still there for who comes back. */
async function leave(painting: PaintingData): Promise<void> {
  const { id, providerId, model, prompt, inputFiles, persistedAt } = painting
  if (!persistedAt) return
  const changes = { providerId, model, prompt, inputFiles }
  unsaved.set(id, changes)
  try {
    await savePainting(painting)
    if (unsaved.get(id) === changes) unsaved.delete(id)
  } catch (error) {
    tellFailure(error, 'common.save_failed')
  }
}

/** Files that could not be read before may be there again. */
async function refreshFiles(id: string): Promise<void> {
  const { files, inputFiles } = state.current
  if ([...files, ...inputFiles].every(({ path }) => path)) return
  const again = (list: readonly PaintingFile[]) =>
    Promise.all(
      list.map(async (file) => (file.path || !file.id ? file : (await resolveFiles([file.id]))[0]!)),
    )
  const [output, input] = await Promise.all([again(files), again(inputFiles)])
  if (state.current.id === id && state.current.files === files)
    changePainting({ files: output, inputFiles: input })
}

export async function startPainting(): Promise<void> {
  const painting = state.current
  const { id } = painting
  if (state.runs.has(id)) return
  const controller = new AbortController()
  if (draft?.id === id) draft = undefined
  update({ runs: new Map(state.runs).set(id, { painting, controller }) })
  try {
    const { output, input } = await paintingGenerate(painting, controller.signal)
    const made = await storeResult(painting, idsOf(output), input)
    if (state.current.id === id) {
      const { files, persistedAt } = made
      changePainting({ files, persistedAt, inputFiles: input })
    }
  } catch (error) {
    if (isAbortError(error) || controller.signal.aborted) return
    if (!painting.persistedAt) draft ??= painting
    // What the person has yet to choose is no fault of the program.
    if (!(error instanceof PaintingGenerateError)) logger.error('Image generation failed:', error as Error)
    void presentPaintingGenerateError(error)
  } finally {
    endRun(id, controller)
  }
}

/** The painting stays as it was before. */
export function stopPainting(id: string): void {
  const run = state.runs.get(id)
  if (!run) return
  run.controller.abort(new DOMException('Image generation aborted', 'AbortError'))
  endRun(id, run.controller)
}

function endRun(id: string, controller: AbortController): void {
  if (state.runs.get(id)?.controller !== controller) return
  const runs = new Map(state.runs)
  runs.delete(id)
  update({ runs })
}

/** New pictures stand before those that the painting has already. */
async function storeResult(
  { id, providerId, model, prompt, persistedAt }: PaintingData,
  made: readonly string[],
  inputFiles: readonly PaintingFile[],
): Promise<Pick<PaintingData, 'files' | 'persistedAt'>> {
  const fields = { providerId, modelId: model ?? null, prompt }
  const input = idsOf(inputFiles)
  const { files, createdAt } = await inTurn(async () => {
    const params = { id }
    if (!persistedAt) {
      return dataApiService.post('/paintings', {
        body: { id, ...fields, files: { output: [...made], input } },
      })
    }
    const stored = await dataApiService.get('/paintings/:id', { params })
    const output = [...made, ...stored.files.output]
    return dataApiService.patch('/paintings/:id', { params, body: { ...fields, files: { output, input } } })
  })
  return { files: await resolveFiles(files.output), persistedAt: createdAt }
}

/** Answers whether it is gone. */
export async function deletePainting({ id, persistedAt }: PaintingData): Promise<boolean> {
  stopPainting(id)
  if (!persistedAt) return true
  try {
    await dataApiService.delete('/paintings/:id', { params: { id } })
    return true
  } catch (error) {
    logger.error('Failed to delete painting', error as Error)
    void presentPaintingGenerateError(error)
    return false
  }
}

/**
 * Without storing the one before. Size, quality and the like are in no record: they stay as they were set for as
 * long as the model is the same.
 */
export function replacePainting(next: PaintingData): void {
  const { providerId, model, params } = state.current
  const isSet = Object.keys(next.params).length > 0
  const isSameModel = next.providerId === providerId && next.model === model
  update({ current: !isSet && isSameModel ? { ...next, params } : next })
}
