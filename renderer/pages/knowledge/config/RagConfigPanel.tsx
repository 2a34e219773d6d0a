import { DEFAULT_KNOWLEDGE_CHUNK_SEPARATOR, type ListedKnowledgeBase } from '@shared/data/knowledge'
import { isRerankModel } from '@shared/data/model'
import { Suspense, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, Input, Scrollbar, Slider, toast } from '@renderer/components/kit'
import { SettingGroup, SettingHelpText, SettingRow, SettingToggle } from '@renderer/components/settings'
import {
  useEmbeddingDimensions,
  useEnableKnowledgeBaseEmbedding,
  useUpdateKnowledgeBase,
} from '@renderer/hooks/knowledge'
import { useWhenLeft } from '@renderer/hooks/useWhenLeft'
import { formatDecimal } from '@renderer/i18n/formats'
import { tellFailure, telling } from '@renderer/services/tellFailure'

import { KnowledgeEmbeddingModelSelect } from '../KnowledgeEmbeddingModelSelect'
import { KnowledgeModelSelect } from '../KnowledgeModelSelect'
import { useKnowledgePage } from '../useKnowledgePage'
import { FileProcessorSelect } from './FileProcessorSelect'
import {
  buildKnowledgeRagConfigPatch,
  createKnowledgeRagConfigFormValues,
  getKnowledgeRagConfigFormState,
  type KnowledgeRagConfigFormValues,
  resolveEmbeddingModelChangeRoute,
} from './ragConfig'

/** How a base reads, cuts, embeds and finds its texts. */
export function RagConfigPanel({ base }: { base: ListedKnowledgeBase }) {
  const { t } = useTranslation()
  const initial = createKnowledgeRagConfigFormValues(base)
  const [values, setValues] = useState(initial)
  const { faults, isDirty, canSave } = getKnowledgeRagConfigFormState(initial, values)
  const change = (patch: Partial<KnowledgeRagConfigFormValues>) => setValues((now) => ({ ...now, ...patch }))
  const keptModel = { embeddingModelId: initial.embeddingModelId }
  const { save, isSaving } = useSave(base, () => change(keptModel))
  useWhenLeft(() => {
    if (!canSave || isSaving) return
    // Another model means work for all that the base holds, which only the button begins.
    const isModelKept = base.itemCount > 0 && values.embeddingModelId !== initial.embeddingModelId
    if (isModelKept) toast.info(t('knowledge.rag.model_kept', { name: base.name }))
    const left = isModelKept ? { ...values, ...keptModel } : values
    if (getKnowledgeRagConfigFormState(initial, left).isDirty) void save(initial, left)
  })
  return (
    <form
      className="@container/settings flex min-h-0 flex-1 flex-col"
      onSubmit={(event) => {
        event.preventDefault()
        if (canSave && !isSaving) void save(initial, values)
      }}
    >
      <Scrollbar className="min-h-0 flex-1">
        <div className="mx-auto flex w-full max-w-180 flex-col gap-7 px-6 pt-2 pb-8 @max-xl/settings:px-3">
          <SettingGroup title={t('knowledge.rag.sections.search')}>
            <SettingRow
              data-ui="knowledge.embedding-section"
              label={t('knowledge.rag.embedding_model')}
              help={t('knowledge.rag.hints.embedding_model')}
            >
              {(field) => (
                <KnowledgeEmbeddingModelSelect
                  {...field}
                  className="w-64 max-w-full"
                  value={values.embeddingModelId}
                  onChange={(embeddingModelId) => change({ embeddingModelId })}
                />
              )}
            </SettingRow>
            <SettingRow
              data-ui="knowledge.rerank-section"
              label={t('knowledge.rag.rerank_model')}
              help={t('knowledge.rag.hints.rerank_model')}
            >
              {(field) => (
                <KnowledgeModelSelect
                  {...field}
                  className="w-64 max-w-full"
                  filter={isRerankModel}
                  value={values.rerankModelId}
                  onChange={(rerankModelId) => change({ rerankModelId })}
                />
              )}
            </SettingRow>
            <SliderRow
              label={t('knowledge.rag.document_count')}
              help={t('knowledge.rag.hints.document_count')}
              value={values.documentCount}
              min={1}
              max={50}
              step={1}
              onChange={(documentCount) => change({ documentCount })}
            />
            {/* Without such a model, scores only put the results in order. */}
            {values.rerankModelId && (
              <SliderRow
                label={t('knowledge.rag.threshold')}
                help={t('knowledge.rag.hints.threshold')}
                value={values.threshold}
                min={0}
                max={1}
                step={0.1}
                digits={1}
                onChange={(threshold) => change({ threshold })}
              />
            )}
          </SettingGroup>
          <SettingGroup title={t('knowledge.rag.sections.reading')}>
            <SettingRow
              data-ui="knowledge.file-processing-section"
              label={t('knowledge.rag.file_processing')}
              help={t('knowledge.rag.file_processing_hint')}
            >
              {(field) => (
                <Suspense>
                  <FileProcessorSelect
                    field={field}
                    value={values.fileProcessorId}
                    onChange={(fileProcessorId) => change({ fileProcessorId })}
                  />
                </Suspense>
              )}
            </SettingRow>
            <SettingToggle
              label={t('knowledge.rag.smart_chunking')}
              help={t('knowledge.rag.hints.smart_chunking')}
              isOn={values.chunkStrategy === 'structured'}
              onChange={(isOn) => change({ chunkStrategy: isOn ? 'structured' : 'delimiter' })}
            />
            <TextRow
              label={t('knowledge.rag.chunk_separator')}
              help={t('knowledge.rag.hints.chunk_separator')}
              error={faults.chunkSeparator && t(faults.chunkSeparator)}
              placeholder={DEFAULT_KNOWLEDGE_CHUNK_SEPARATOR}
              value={values.chunkSeparator}
              onChange={(chunkSeparator) => change({ chunkSeparator })}
            />
            <TextRow
              label={t('knowledge.rag.chunk_size')}
              help={t('knowledge.rag.hints.chunk_size')}
              error={faults.chunkSize && t(faults.chunkSize)}
              isNumber
              value={values.chunkSize}
              onChange={(chunkSize) => change({ chunkSize })}
            />
            <TextRow
              label={t('knowledge.rag.chunk_overlap')}
              help={t('knowledge.rag.hints.chunk_overlap')}
              error={faults.chunkOverlap && t(faults.chunkOverlap)}
              isNumber
              value={values.chunkOverlap}
              onChange={(chunkOverlap) => change({ chunkOverlap })}
            />
          </SettingGroup>
          <SettingHelpText className="-mt-4 px-4">
            {t('knowledge.rag.chunk_size_change_warning')}
          </SettingHelpText>
        </div>
      </Scrollbar>
      {isDirty && (
        <footer className="flex shrink-0 justify-end gap-2 border-t px-5 py-3">
          <Button type="button" variant="outline" disabled={isSaving} onClick={() => setValues(initial)}>
            {t('common.reset')}
          </Button>
          <Button type="submit" disabled={!canSave} loading={isSaving}>
            {t('common.save')}
          </Button>
        </footer>
      )}
    </form>
  )
}

/** Another base may be made instead, and this one stays as it is. */
function useSave(base: ListedKnowledgeBase, onRestore: () => void) {
  const { t } = useTranslation()
  const { open } = useKnowledgePage()
  const { updateBase } = useUpdateKnowledgeBase()
  const { enableEmbedding } = useEnableKnowledgeBaseEmbedding()
  const { fetchDimensions } = useEmbeddingDimensions()
  const [isSaving, setIsSaving] = useState(false)

  const store = async (initial: KnowledgeRagConfigFormValues, values: KnowledgeRagConfigFormValues) => {
    const patch = buildKnowledgeRagConfigPatch(initial, values)
    const { embeddingModelId } = values
    let storing: () => Promise<unknown> = () => updateBase(base.id, patch)
    if (embeddingModelId !== initial.embeddingModelId) {
      const route = resolveEmbeddingModelChangeRoute(base.itemCount, initial.embeddingModelId)
      if (route === 'restore') {
        onRestore()
        return open({ kind: 'restoreBase', base, embeddingModelId })
      }
      if (embeddingModelId === null) {
        storing = () => updateBase(base.id, { ...patch, embeddingModelId, dimensions: null })
      } else {
        const dimensions = await fetchDimensions(embeddingModelId).catch((error: unknown) =>
          tellFailure(error, 'message.error.get_embedding_dimensions'),
        )
        if (!dimensions) return
        const change = { ...patch, embeddingModelId, dimensions }
        storing = () => (route === 'update' ? updateBase(base.id, change) : enableEmbedding(base.id, change))
      }
    }
    if (await telling(storing, 'knowledge.error.failed_to_edit')()) toast.success(t('knowledge.rag.saved'))
  }
  return {
    isSaving,
    async save(...args: Parameters<typeof store>) {
      setIsSaving(true)
      await store(...args)
      setIsSaving(false)
    },
  }
}

// ---- rows -----------------------------------------------------------------------------------------------

interface RowProps<Value> {
  label: string
  help: string
  value: Value
  onChange: (value: Value) => void
}

interface TextRowProps extends RowProps<string> {
  error?: string
  placeholder?: string
  isNumber?: boolean
}

function TextRow({ value, onChange, placeholder, isNumber, ...row }: TextRowProps) {
  const { t } = useTranslation()
  return (
    <SettingRow {...row}>
      {(field) => (
        <span className="flex items-center gap-2 text-sm text-muted-foreground">
          <Input
            {...field}
            value={value}
            placeholder={placeholder}
            inputMode={isNumber ? 'numeric' : undefined}
            aria-invalid={row.error !== undefined}
            className="h-8 w-24 text-sm"
            onChange={({ target }) => onChange(target.value)}
          />
          {isNumber && t('knowledge.rag.tokens_unit')}
        </span>
      )}
    </SettingRow>
  )
}

interface SliderRowProps extends RowProps<number> {
  min: number
  max: number
  step: number
  digits?: 0 | 1 | 2
}

function SliderRow({ label, help, value, onChange, digits = 0, ...range }: SliderRowProps) {
  return (
    <SettingRow data-ui="knowledge.rag-slider-field" label={label} help={help}>
      <span className="flex w-64 max-w-full items-center gap-3">
        <Slider
          {...range}
          aria-label={label}
          value={[value]}
          onValueChange={([next = range.min]) => onChange(next)}
        />
        <span className="w-8 shrink-0 text-right text-sm tabular-nums">{formatDecimal(value, digits)}</span>
      </span>
    </SettingRow>
  )
}
