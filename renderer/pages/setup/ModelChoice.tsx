import type { Model } from '@shared/data/model'
import { foldText } from '@shared/utils/foldText'
import { PlusIcon } from 'lucide-react'
import { type FormEvent, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Alert, Button, Checkbox, ModelAvatar, sayAgain, SearchInput } from '@renderer/components/kit'
import { useModels } from '@renderer/hooks/models'
import { formatErrorMessage } from '@renderer/services/errors'

import { StepHeading } from './StepHeading'
import { type Connection, useConnection } from './useConnection'

/** So few models are all taken at first; of a longer list the newest, and the user picks others. */
const FEW = 8
const NEWEST = 3

interface ModelChoiceProps {
  title: string
  connection: Connection
  onDone: () => void
}

export function ModelChoice({ title, connection, onDone }: ModelChoiceProps) {
  const { t } = useTranslation()
  const { adoptModels } = useConnection()
  const { provider, offered } = connection
  const { models: stored, isLoading } = useModels({ providerId: provider.id })
  const [search, setSearch] = useState('')
  const [ownChoice, setOwnChoice] = useState<readonly string[]>()
  const [isSaving, setIsSaving] = useState(false)
  const [failure, setFailure] = useState<unknown>()

  const storedIds = stored.map(({ apiModelId }) => apiModelId)
  const isNew = !isLoading && stored.length === 0
  const chosen = ownChoice ?? (isNew ? proposeModels(offered) : storedIds)
  const known = new Map([...stored, ...offered].map((model) => [model.apiModelId, model.name]))
  // No row moves when it is chosen.
  const typed = chosen.filter((id) => !known.has(id))
  const all = [...typed, ...known.keys()].map((id) => ({ id, name: known.get(id) ?? id }))
  const words = foldText(search).trim()
  const shown = all.filter(({ id, name }) => foldText(`${name} ${id}`).includes(words))
  // A service may answer for models that it doesn't list.
  const unlisted = words && !all.some(({ id }) => foldText(id) === words) ? search.trim() : undefined

  const toggle = (id: string) =>
    setOwnChoice(chosen.includes(id) ? chosen.filter((other) => other !== id) : [...chosen, id])
  const pickFound = (event: FormEvent) => {
    event.preventDefault()
    if (!words) return void finish()
    const found = shown[0]?.id ?? unlisted
    if (!found) return
    toggle(found)
    setSearch('')
  }

  const finish = async () => {
    if (chosen.length === 0 || isSaving) return
    setIsSaving(true)
    setFailure(undefined)
    try {
      await adoptModels(connection, chosen)
      onDone()
    } catch (error) {
      setFailure(error)
      setIsSaving(false)
    }
  }

  return (
    <>
      <StepHeading title={title}>
        {t(all.length ? 'setup.models.description' : 'setup.models.none')}
      </StepHeading>
      <form onSubmit={pickFound}>
        <SearchInput
          autoFocus
          placeholder={t('models.search_placeholder')}
          value={search}
          onValueChange={setSearch}
          onClear={() => {
            setSearch('')
            // Screen readers miss that the keyboard comes back from the button, and let nobody type.
            sayAgain(document.activeElement as HTMLElement)
          }}
        />
      </form>
      <ul className="mt-2 flex flex-col">
        {shown.map(({ id, name }) => (
          <ModelRow
            key={id}
            icon={<ModelAvatar model={{ id, name, providerId: provider.id }} size={24} />}
            isChosen={chosen.includes(id)}
            onToggle={() => toggle(id)}
          >
            {name}
          </ModelRow>
        ))}
        {unlisted && (
          <ModelRow icon={<PlusIcon aria-hidden />} isChosen={false} onToggle={() => toggle(unlisted)}>
            {t('setup.models.add', { name: unlisted })}
          </ModelRow>
        )}
      </ul>
      <footer className="sticky bottom-0 flex flex-col gap-3 bg-background py-4">
        {failure !== undefined && <Alert type="error" showIcon message={formatErrorMessage(failure)} />}
        <Button
          size="lg"
          className="self-start"
          disabled={chosen.length === 0}
          loading={isSaving}
          onClick={() => void finish()}
        >
          {t('setup.models.done')}
        </Button>
      </footer>
    </>
  )
}

/** Of a model and its dated versions only the first. */
function proposeModels(offered: readonly Model[]): string[] {
  const kinds = Map.groupBy(offered, ({ presetModelId, apiModelId }) => presetModelId ?? apiModelId)
  const proposed =
    offered.length <= FEW ? offered : [...kinds.values()].slice(0, NEWEST).map(([first]) => first!)
  return proposed.map(({ apiModelId }) => apiModelId)
}

interface ModelRowProps {
  icon: ReactNode
  isChosen: boolean
  onToggle: () => void
  children: ReactNode
}

function ModelRow({ icon, isChosen, onToggle, children }: ModelRowProps) {
  return (
    <li>
      <label className="flex h-10 items-center gap-3 rounded-lg px-3 text-base hover:bg-accent">
        {icon}
        <span className="min-w-0 flex-1 truncate">{children}</span>
        <Checkbox checked={isChosen} onCheckedChange={onToggle} />
      </label>
    </li>
  )
}
