import type { GlobalShortcutState } from '@shared/data/cache'
import {
  formatKeyDisplay,
  getShortcutBindingFromKeyboardEvent,
  isShortcutModifier,
  isValidShortcut,
  nameKeys,
  type ShortcutPreference,
} from '@shared/command'
import type { TFunction } from 'i18next'
import { RotateCcwIcon } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { type CommandShortcut, usePrintedKeys } from '@renderer/command'
import {
  Button,
  cn,
  isMac,
  Kbd,
  KbdGroup,
  platform,
  Switch,
  Tooltip,
  useTemporaryValue,
} from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { labelled } from '@renderer/i18n/formats'

interface ShortcutRowProps {
  shortcut: CommandShortcut
  /** What the desktop says of a shortcut that works everywhere in the system. */
  state: GlobalShortcutState | undefined
  isRecording: boolean
  onRecord: (isRecording: boolean) => void
  /** Names the command that has the keys already. */
  findConflictLabel: (preference: ShortcutPreference) => string | undefined
  /** Answers whether it was stored. */
  onStore: (patch: Partial<ShortcutPreference>) => Promise<boolean>
}

const FAULT_MS = 4000

export function ShortcutRow(props: ShortcutRowProps) {
  const { shortcut, state, isRecording, onRecord, findConflictLabel, onStore } = props
  const { label, preference, defaultPreference } = shortcut
  const { t } = useTranslation()
  const [fault, setFault] = useTemporaryValue<string | undefined>(undefined, FAULT_MS)
  const isBound = preference.binding.length > 0
  const hasOtherKeys = preference.binding.join() !== defaultPreference.binding.join()

  const store = async (next: ShortcutPreference) => {
    const taken = findConflictLabel(next)
    setFault(taken && t('settings.shortcuts.conflict', { name: taken }))
    if (taken === undefined && (await onStore(next))) onRecord(false)
  }

  const toggle = (
    <Switch
      size="xs"
      aria-label={label}
      checked={preference.enabled}
      disabled={!isBound}
      onCheckedChange={(enabled) => void store({ ...preference, enabled })}
    />
  )
  return (
    <SettingRow
      data-ui="settings.render-shortcut-row"
      label={<span className={cn(!preference.enabled && 'text-muted-foreground')}>{label}</span>}
      help={preference.enabled && state && tellState(state, t)}
      error={
        fault ?? (preference.enabled && state?.state === 'refused' && t('settings.shortcuts.system_conflict'))
      }
      className="group"
    >
      <div className="flex items-center gap-2">
        {!isRecording && hasOtherKeys && (
          <Tooltip content={t('settings.shortcuts.reset')} classNames={{ placeholder: 'flex' }}>
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label={labelled(t('settings.shortcuts.reset'), label)}
              onClick={() => void store(defaultPreference)}
            >
              <RotateCcwIcon aria-hidden size={14} />
            </Button>
          </Tooltip>
        )}
        <ShortcutField
          label={label}
          binding={preference.binding}
          isRecording={isRecording}
          isDimmed={!preference.enabled}
          onRecord={(next) => {
            setFault(undefined)
            onRecord(next)
          }}
          onChoose={(binding) => {
            if (isValidShortcut(binding)) return void store({ binding, enabled: true })
            // Who has pressed a modifier first is still at it.
            const isComplete = !binding.every(isShortcutModifier)
            const key = formatKeyDisplay('CommandOrControl', isMac)
            setFault(isComplete ? t('settings.shortcuts.needs_modifier', { key }) : undefined)
          }}
        />
        {isBound ? (
          toggle
        ) : (
          <Tooltip
            content={t('settings.shortcuts.bind_first_to_enable')}
            classNames={{ placeholder: 'flex' }}
          >
            {toggle}
          </Tooltip>
        )}
      </div>
    </SettingRow>
  )
}

function tellState({ state, keys }: GlobalShortcutState, t: TFunction) {
  if (state === 'unsupported') return t('settings.shortcuts.only_inside')
  return keys && t('settings.shortcuts.chosen_by_desktop', { keys })
}

interface ShortcutFieldProps {
  label: string
  binding: readonly string[]
  isRecording: boolean
  isDimmed: boolean
  onRecord: (isRecording: boolean) => void
  onChoose: (binding: string[]) => void
}

/** Shows the keys; pressed, it takes the next combination. */
function ShortcutField({ label, binding, isRecording, isDimmed, onRecord, onChoose }: ShortcutFieldProps) {
  const { t } = useTranslation()
  const [pressed, setPressed] = useState<string[]>([])
  const field = useRef<HTMLButtonElement>(null)
  // Somebody may have come to this page to change these keys.
  useEffect(() => {
    if (isRecording) field.current?.focus()
  }, [isRecording])

  const changeRecording = (next: boolean) => {
    setPressed([])
    onRecord(next)
  }
  const handleKeyDown = (event: KeyboardEvent) => {
    if (!isRecording) return
    event.preventDefault()
    event.stopPropagation()
    if (event.nativeEvent.isComposing || event.key === 'Process' || event.repeat) return
    if (event.code === 'Escape') return changeRecording(false)
    const keys = getShortcutBindingFromKeyboardEvent(event.nativeEvent, platform)
    setPressed(keys)
    onChoose(keys)
  }
  const shown = nameKeys(isRecording ? pressed : binding, isMac, usePrintedKeys())
  const emptyText = isRecording ? t('settings.shortcuts.press') : t('settings.shortcuts.none')
  return (
    <button
      ref={field}
      type="button"
      aria-label={t('settings.shortcuts.change', { name: label })}
      aria-description={shown.join(' ') || emptyText}
      aria-pressed={isRecording}
      className={cn(
        'flex h-8 min-w-24 items-center justify-end gap-1 rounded-md px-2 text-xs text-muted-foreground hover:bg-accent',
        'aria-pressed:bg-field aria-pressed:ring-1 aria-pressed:ring-primary',
        isDimmed && shown.length > 0 && !isRecording && 'opacity-75',
      )}
      onClick={() => changeRecording(!isRecording)}
      onKeyDown={handleKeyDown}
      onBlur={() => isRecording && changeRecording(false)}
    >
      {shown.length > 0 ? (
        <KbdGroup>
          {shown.map((key) => (
            <Kbd key={key} className="bg-secondary text-secondary-foreground">
              {key}
            </Kbd>
          ))}
        </KbdGroup>
      ) : (
        emptyText
      )}
    </button>
  )
}
