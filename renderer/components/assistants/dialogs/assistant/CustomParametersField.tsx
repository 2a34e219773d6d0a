import type { CustomParameter } from '@shared/data/assistant'
import { parseJSON } from '@shared/utils/parseJson'
import { PlusIcon, Trash2Icon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button, EditableNumber, Input, OptionSelect, Switch } from '../../../kit'
import { SettingRow } from '../../../settings'

const DEFAULTS = { string: '', number: 0, boolean: false, json: '' }
const TYPES = Object.keys(DEFAULTS) as CustomParameter['type'][]

interface CustomParametersFieldProps {
  value: readonly CustomParameter[]
  onChange: (parameters: CustomParameter[]) => void
}

/** Fields that are sent to the model as they are. */
export function CustomParametersField({ value, onChange }: CustomParametersFieldProps) {
  const { t } = useTranslation()
  return (
    <>
      <SettingRow
        label={t('library.config.basic.custom_params')}
        help={t('library.config.basic.field.custom_params.hint')}
      >
        <Button
          variant="outline"
          size="sm"
          onClick={() => onChange([...value, { name: '', type: 'string', value: '' }])}
        >
          <PlusIcon aria-hidden />
          {t('library.config.basic.custom_params_add')}
        </Button>
      </SettingRow>
      {value.map((parameter, index) => (
        <CustomParameterRow
          // Rows have no other name: two may be called the same while they are typed.
          // oxlint-disable-next-line react/no-array-index-key
          key={index}
          parameter={parameter}
          onChange={(next) => onChange(value.with(index, next))}
          onRemove={() => onChange(value.toSpliced(index, 1))}
        />
      ))}
    </>
  )
}

interface CustomParameterRowProps {
  parameter: CustomParameter
  onChange: (parameter: CustomParameter) => void
  onRemove: () => void
}

function CustomParameterRow({ parameter, onChange, onRemove }: CustomParameterRowProps) {
  const { t } = useTranslation()
  const { name, type, value } = parameter
  const setValue = (next: unknown) => onChange({ ...parameter, value: next } as CustomParameter)
  const isNoJson =
    type === 'json' && typeof value === 'string' && value !== '' && parseJSON(value) === undefined
  const valueLabel = `${name} ${t('library.config.basic.param.value')}`.trim()
  return (
    <div className="flex flex-wrap items-center gap-2 px-4 py-2">
      <Input
        aria-label={t('common.name')}
        placeholder={t('common.name')}
        value={name}
        className="h-8 min-w-0 flex-1"
        onChange={(event) => onChange({ ...parameter, name: event.target.value })}
      />
      <OptionSelect
        size="sm"
        aria-label={t('library.config.basic.param.type')}
        className="w-34"
        value={type}
        options={TYPES.map((option) => ({
          value: option,
          label: t(`library.config.basic.param.types.${option}`),
        }))}
        onValueChange={(chosen) => {
          if (chosen !== type) onChange({ name, type: chosen, value: DEFAULTS[chosen] } as CustomParameter)
        }}
      />
      <div className="flex min-w-0 flex-1 items-center">
        {type === 'boolean' ? (
          <Switch size="sm" aria-label={valueLabel} checked={value} onCheckedChange={setValue} />
        ) : type === 'number' ? (
          <EditableNumber
            aria-label={valueLabel}
            size="small"
            value={value}
            onChange={(next) => setValue(next ?? 0)}
          />
        ) : (
          <Input
            aria-label={valueLabel}
            placeholder={type === 'json' ? '{"key": "value"}' : undefined}
            value={typeof value === 'string' ? value : JSON.stringify(value)}
            aria-invalid={isNoJson}
            className="h-8"
            onChange={(event) => setValue(event.target.value)}
          />
        )}
      </div>
      <Button variant="ghost" size="icon-sm" aria-label={t('common.delete')} onClick={onRemove}>
        <Trash2Icon aria-hidden />
      </Button>
      {isNoJson && (
        <p className="w-full text-xs text-destructive">{t('library.config.basic.param.not_json')}</p>
      )}
    </div>
  )
}
