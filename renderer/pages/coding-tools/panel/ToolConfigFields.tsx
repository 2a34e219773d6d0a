import type { CodeCli } from '@shared/data/preference'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'

import { Label, OptionSelect, TogglePill } from '@renderer/components/kit'

import type { ConfigBlob } from '../config/options'
import { isSameValue, readPath, writePath } from '../config/settings'
import { type PillRow, type SelectFieldRow, TOOL_FIELDS } from './toolFields'

interface ToolConfigFieldsProps {
  cliTool: CodeCli
  config: ConfigBlob
  onChange: (config: ConfigBlob) => void
}

/** The options of a tool; nothing for one that has none. */
export function ToolConfigFields({ cliTool, config, onChange }: ToolConfigFieldsProps) {
  const fields = TOOL_FIELDS[cliTool]
  if (!fields) return null
  return (
    <div data-ui={fields.ui} className="flex flex-col gap-4">
      <div className="grid grid-cols-2 gap-3">
        {fields.selects.map((row) => (
          <ConfigSelectField key={row.labelKey} row={row} config={config} onChange={onChange} />
        ))}
      </div>
      {fields.pills.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {fields.pills.map((row) => (
            <Pill key={row.labelKey} row={row} config={config} onChange={onChange} />
          ))}
        </div>
      )}
    </div>
  )
}

/** No mode goes by this name. */
const UNSET_SELECT_VALUE = '__unset__'

interface FieldProps<Row> extends Omit<ToolConfigFieldsProps, 'cliTool'> {
  row: Row
}

function ConfigSelectField({
  row: { path, labelKey, options, unsetLabelKey },
  config,
  onChange,
}: FieldProps<SelectFieldRow>) {
  const { t } = useTranslation()
  const id = useId()
  const stored = readPath(config, path)
  const value = typeof stored === 'string' ? stored : unsetLabelKey ? UNSET_SELECT_VALUE : ''
  return (
    <div data-ui="code.field" className="flex min-w-0 flex-col gap-1.5">
      <Label id={id} className="text-xs font-normal text-muted-foreground">
        {t(labelKey)}
      </Label>
      <OptionSelect
        size="sm"
        aria-labelledby={id}
        className="w-full"
        value={value}
        placeholder={t('code.adv.select_placeholder')}
        options={[
          ...(unsetLabelKey ? [{ value: UNSET_SELECT_VALUE, label: t(unsetLabelKey) }] : []),
          ...options.map((option) => ({ value: option.value, label: t(option.labelKey) })),
        ]}
        onValueChange={(next) =>
          onChange(writePath(config, path, next === UNSET_SELECT_VALUE ? undefined : next))
        }
      />
    </div>
  )
}

function Pill({ row: { path, labelKey, on }, config, onChange }: FieldProps<PillRow>) {
  const { t } = useTranslation()
  const isOn = isSameValue(readPath(config, path), on)
  return (
    <TogglePill isOn={isOn} onClick={() => onChange(writePath(config, path, isOn ? undefined : on))}>
      {t(labelKey)}
    </TogglePill>
  )
}
