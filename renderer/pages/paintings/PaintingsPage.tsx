import { createUniqueModelId, getRawModelId, isGenerateImageModel, type Model } from '@shared/data/model'
import { hasAddress } from '@shared/data/provider'
import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandRuntime } from '@renderer/command'
import { Button, ModelAvatar } from '@renderer/components/kit'
import { ModelSelector } from '@renderer/components/model-picker'
import { useQuery } from '@renderer/hooks/dataApi'
import { useModels } from '@renderer/hooks/models'
import { useProviders } from '@renderer/hooks/providers'
import { usePreference } from '@renderer/hooks/usePreference'
import { PageFrame } from '@renderer/shell/page/PageFrame'

import { Artboard } from './artboard/Artboard'
import { isPromptMissing, readSupport } from './generation/generate'
import { PaintingGenerateError, presentPaintingGenerateError } from './generation/paintingErrors'
import { PaintingComposer } from './PaintingComposer'
import { PaintingStrip } from './PaintingStrip'
import { PaintingTemplates } from './PaintingTemplates'
import {
  changePainting,
  deletePainting,
  replacePainting,
  showNewPainting,
  showPainting,
  startPainting,
  stopPainting,
  usePaintingState,
} from './paintingStore'
import { imageGenerationToFields, resetParams, resolveRatio } from './parameters/fields'
import { PaintingParamsButton } from './parameters/PaintingParamsButton'
import { createDraft, type PaintingData, type PaintingFile, withoutDoubles } from './records/painting'
import { usePaintingHistory } from './records/usePaintingHistory'

const canPaint = (model: Model) => model.isEnabled && !model.isHidden && isGenerateImageModel(model)

/** Pictures by any model that makes them. */
export function PaintingsPage() {
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const { current, runs } = usePaintingState()
  const history = usePaintingHistory()
  const { models } = useModels()
  const { providers } = useProviders()
  const [favouriteId, setFavouriteId] = usePreference('feature.paintings.default_model_id')
  const { providerId, model: modelId, mode, params } = current

  const offered = new Set(
    providers.filter((provider) => provider.isEnabled && hasAddress(provider)).map(({ id }) => id),
  )
  const painters = models.filter((other) => offered.has(other.providerId) && canPaint(other))
  const model = painters.find(
    (other) =>
      other.providerId === providerId &&
      modelId !== undefined &&
      (getRawModelId(other) === modelId || other.id === createUniqueModelId(providerId, modelId)),
  )
  const { data: support } = useQuery('/providers/:providerId/models/:modelId*/image-generation-support', {
    params: { providerId, modelId: modelId ?? '' },
    enabled: Boolean(providerId && modelId),
  })
  const items = imageGenerationToFields(support, { mode })
  const canEdit = Boolean(support?.modes['edit'] ?? model?.inputModalities?.includes('image'))
  const canSend = !isPromptMissing(current, support)
  const isGenerating = runs.has(current.id)
  const promptField = useRef<HTMLTextAreaElement>(null)

  const favourite = painters.find(({ id }) => id === favouriteId) ?? painters[0]
  const defaults = { providerId: favourite?.providerId ?? '', model: favourite && getRawModelId(favourite) }
  // The first draft takes the model that is known a moment later.
  const isUntouched = !current.persistedAt && !current.model
  const { providerId: defaultProvider, model: defaultModel } = defaults
  useEffect(() => {
    if (isUntouched && defaultModel) changePainting({ providerId: defaultProvider, model: defaultModel })
  }, [isUntouched, defaultProvider, defaultModel])

  const chooseModel = async (chosen: Model) => {
    void setFavouriteId(chosen.id)
    const next = { providerId: chosen.providerId, model: getRawModelId(chosen) }
    const nextSupport = await readSupport(next)
    const isSameProvider = chosen.providerId === providerId
    const fields = imageGenerationToFields(nextSupport, { mode: isSameProvider ? mode : 'generate' })
    const takesImages = Boolean(nextSupport?.modes['edit'] ?? chosen.inputModalities?.includes('image'))
    changePainting({
      ...next,
      ...(isSameProvider ? { params: resetParams(params, items, fields) } : { params: {}, mode: 'generate' }),
      ...((!isSameProvider || !takesImages) && { inputFiles: [], mode: 'generate' }),
    })
  }
  const changeInput = (files: readonly PaintingFile[]) => {
    const inputFiles = withoutDoubles(files)
    const hasImages = inputFiles.some(({ path }) => path)
    const next = hasImages && support?.modes['edit'] ? 'edit' : 'generate'
    changePainting({ inputFiles, mode: next })
  }

  /** What to change in the picture is said next, in place of the words that made it. */
  const changeFurther = (file: PaintingFile) => {
    changeInput([...current.inputFiles, file])
    promptField.current?.focus()
    promptField.current?.select()
  }

  const stored = new Set(history.items.map(({ id }) => id))
  // What is being painted for the first time has no record yet.
  const drafts = [...runs.values()].flatMap(({ painting }) => (stored.has(painting.id) ? [] : painting))
  const strip = [...drafts, ...history.items]
  const remove = async (target: PaintingData) => {
    const position = strip.findIndex(({ id }) => id === target.id)
    if (!(await deletePainting(target)) || target.id !== current.id) return
    replacePainting(strip[position + 1] ?? strip[position - 1] ?? createDraft(defaults))
  }

  const send = () => {
    if (!canSend) void presentPaintingGenerateError(new PaintingGenerateError('PROMPT_REQUIRED'))
    else if (!modelId) commands.execute('chat.model.select')
    else void startPainting()
  }

  const controls = (
    <>
      <ModelSelector
        value={model}
        filter={canPaint}
        shortcut="chat.model.select"
        side="top"
        onSelect={(chosen) => void chooseModel(chosen)}
        trigger={
          <Button variant="ghost" size="sm" className="max-w-60 min-w-0 font-normal">
            {model && <ModelAvatar model={model} size={18} />}
            <span className="truncate">{model?.name ?? modelId ?? t('paintings.choose_model')}</span>
          </Button>
        }
      />
      <PaintingParamsButton
        items={items}
        params={params}
        onChange={(changes) => changePainting({ params: { ...params, ...changes } })}
      />
    </>
  )
  return (
    <PageFrame
      list={
        <PaintingStrip
          selectedPaintingId={current.id}
          runningPaintingIds={new Set(runs.keys())}
          items={strip}
          hasMore={history.hasMore}
          loadMore={history.loadMore}
          onDeletePainting={(painting) => void remove(painting)}
          onSelectPainting={(painting) => void showPainting(painting)}
          onAddPainting={() => {
            void showNewPainting(defaults)
            // It may be in front already.
            promptField.current?.focus()
          }}
        />
      }
    >
      <div className="flex size-full flex-col">
        {isGenerating || current.files.some(({ path }) => path) ? (
          <div className="flex min-h-0 flex-1 items-center justify-center p-6">
            <Artboard
              key={current.id}
              painting={current}
              isGenerating={isGenerating}
              ratio={resolveRatio(params, items) ?? 1}
              onUseAsInput={canEdit ? changeFurther : undefined}
            />
          </div>
        ) : (
          <div className="flex min-h-0 flex-1 items-center pb-3">
            <PaintingTemplates
              onChoose={(prompt) => {
                changePainting({ prompt })
                promptField.current?.focus()
              }}
            />
          </div>
        )}
        <PaintingComposer
          key={current.id}
          field={promptField}
          painting={current}
          model={model}
          couldAddImageFile={canEdit}
          canSend={canSend}
          isGenerating={isGenerating}
          onPaintingChange={changePainting}
          onInputFilesChange={changeInput}
          onSend={send}
          onStop={() => stopPainting(current.id)}
          controls={controls}
        />
      </div>
    </PageFrame>
  )
}
