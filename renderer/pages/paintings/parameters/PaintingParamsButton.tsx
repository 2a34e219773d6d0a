import { DicesIcon, SlidersHorizontalIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  cn,
  InfoTooltip,
  Input,
  OptionSelect,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Slider,
  Switch,
  TextareaInput,
} from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'

import {
  deriveChipLabel,
  type PaintingConfigItem,
  type PaintingOption,
  type Params,
  paramsSummary,
  type ParamValue,
  parseRatio,
} from './fields'

interface PaintingParamsButtonProps {
  items: readonly PaintingConfigItem[]
  params: Params
  /** Hears only what has changed. */
  onChange: (changes: Params) => void
}

/** Says what the picture will be like, and opens the fields that decide it. */
export function PaintingParamsButton({ items, params, onChange }: PaintingParamsButtonProps) {
  const { t } = useTranslation()
  if (items.length === 0) return null
  const summary = paramsSummary(params, items, t)
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          className="min-w-0 font-normal"
          title={summary}
          aria-label={summary ? labelled(t('common.settings'), summary) : t('common.settings')}
        >
          <SlidersHorizontalIcon aria-hidden />
          <span className="truncate">{summary || t('common.settings')}</span>
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        align="start"
        className="max-h-[min(60vh,var(--radix-popover-content-available-height))] w-80 overflow-y-auto p-4"
      >
        <div className="flex flex-col gap-4">
          {items
            .filter((item) => item.condition?.(params) ?? true)
            .map((item) => {
              const help =
                item.tooltip && t(item.tooltip, 'min' in item ? { min: item.min, max: item.max } : {})
              return (
                <div key={item.key} data-ui="paintings.painting-settings" className="flex flex-col gap-1.5">
                  {item.title && (
                    <span className="flex items-center gap-1.5 text-xs text-muted-foreground">
                      {t(item.title)}
                      {help && <InfoTooltip content={help} ariaLabel={help} />}
                    </span>
                  )}
                  <ParameterField item={item} params={params} onChange={onChange} />
                </div>
              )
            })}
        </div>
      </PopoverContent>
    </Popover>
  )
}

interface FieldProps {
  item: PaintingConfigItem
  params: Params
  onChange: (changes: Params) => void
}

const MAX_SEED = 2 ** 31

function ParameterField({ item, params, onChange }: FieldProps) {
  const { t } = useTranslation()
  const label = t(item.title ?? item.key)
  const value = params[item.key] ?? item.initialValue
  const set = (next: ParamValue) => onChange({ [item.key]: next })
  switch (item.type) {
    case 'switch':
      return <Switch aria-label={label} checked={value === true} onCheckedChange={set} />
    case 'slider':
      return (
        <span className="flex items-center gap-3">
          <Slider
            aria-label={label}
            min={item.min}
            max={item.max}
            step={item.step}
            value={[Number(value)]}
            onValueChange={([next]) => set(next!)}
          />
          <span className="min-w-8 text-right text-sm tabular-nums">{value}</span>
        </span>
      )
    case 'textarea':
      return <TextareaInput aria-label={label} value={String(value ?? '')} onValueChange={set} />
    case 'input': {
      const isSeed = item.key === 'seed'
      // A seed is a number for the services.
      const read = (text: string) => (isSeed && /^\d+$/.test(text) ? Number(text) : text)
      return (
        <span className="flex items-center gap-2">
          <Input
            aria-label={label}
            value={String(value ?? '')}
            className="h-8"
            onChange={(event) => set(read(event.target.value))}
          />
          {isSeed && (
            <Button
              variant="outline"
              size="icon-sm"
              aria-label={t('paintings.random_seed')}
              onClick={() => set(Math.floor(Math.random() * MAX_SEED))}
            >
              <DicesIcon aria-hidden />
            </Button>
          )}
        </span>
      )
    }
    case 'select':
      return (
        <OptionSelect
          size="sm"
          aria-label={label}
          className="w-full"
          value={String(value ?? '')}
          placeholder={label}
          options={item.options.map((option) => ({ value: option.value, label: labelOfOption(option, t) }))}
          onValueChange={set}
        />
      )
    case 'sizeChips':
      return (
        <div
          data-ui="paintings.size-chips-field"
          className="grid gap-1.5"
          style={{ gridTemplateColumns: `repeat(${item.columns}, minmax(0, 1fr))` }}
        >
          {item.options.map((option) => {
            const isChosen = option.value === String(value)
            const text = labelOfOption(option, t)
            return (
              <Button
                key={option.value}
                variant="outline"
                title={text}
                aria-pressed={isChosen}
                className={cn('h-auto flex-col gap-1 px-1 py-1.5 text-xs', isChosen && 'border-primary')}
                onClick={() => set(option.value)}
              >
                <RatioThumb value={option.value} selected={isChosen} />
                {deriveChipLabel(text, option.value)}
              </Button>
            )
          })}
        </div>
      )
    case 'customSize': {
      const { minWidth, maxWidth, minHeight, maxHeight } = item.validation
      const sides = [
        [item.widthKey, t('paintings.generate.width'), minWidth, maxWidth],
        [item.heightKey, t('paintings.generate.height'), minHeight, maxHeight],
      ] as const
      const [width, height] = sides.map(([key, name, min, max]) => (
        <Input
          key={key}
          type="number"
          aria-label={name}
          placeholder={name}
          min={min}
          max={max}
          value={String(params[key] ?? '')}
          className="h-8 min-w-0"
          onChange={({ target }) => onChange({ [key]: target.value === '' ? '' : Number(target.value) })}
        />
      ))
      return (
        <span data-ui="paintings.size-field" className="flex items-center gap-2 text-sm">
          {width} x {height} px
        </span>
      )
    }
  }
}

const labelOfOption = ({ value, label, labelKey }: PaintingOption, t: (key: string) => string): string =>
  labelKey ? t(labelKey) : (label ?? value)

const MAX_THUMB = 18
const MIN_THUMB = 5

function RatioThumb({ value, selected }: { value: string; selected: boolean }) {
  const ratio = parseRatio(value)
  if (!ratio) return null
  const scale = MAX_THUMB / Math.max(...ratio)
  const [width, height] = ratio.map((side) => Math.max(MIN_THUMB, Math.round(side * scale)))
  return (
    <span
      data-ui="paintings.ratio-thumb"
      className="flex items-center justify-center"
      style={{ width: MAX_THUMB, height: MAX_THUMB }}
    >
      <span
        data-ui="paintings.ratio-shape"
        className={cn('rounded-[2px] border-[1.5px] border-current', !selected && 'opacity-60')}
        style={{ width, height }}
      />
    </span>
  )
}
