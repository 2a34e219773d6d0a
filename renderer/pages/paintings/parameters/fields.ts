import type { ImageGenerationSupport, ImageParamSpec } from '@shared/data/model'

import { LABEL_KEYS, OPTION_LABEL_KEYS } from './labels'

/** What a model's own description of its parameters becomes on the page: one field a parameter. */

export type ParamValue = string | number | boolean
export type Params = Readonly<Record<string, ParamValue | undefined>>

export interface PaintingOption {
  value: string
  label?: string
  labelKey?: string
}

interface Common {
  key: string
  title?: string
  tooltip?: string
  initialValue?: ParamValue
  /** Whether it counts for the values at hand; absent: always. */
  condition?: (params: Params) => boolean
}

export type PaintingConfigItem = Common &
  (
    | { type: 'switch' | 'input' | 'textarea' }
    | { type: 'slider'; min: number; max: number; step?: number }
    | { type: 'select'; options: PaintingOption[] }
    | { type: 'sizeChips'; options: PaintingOption[]; columns: number }
    | {
        type: 'customSize'
        widthKey: string
        heightKey: string
        sizeKey: string
        validation: { minWidth: number; maxWidth: number; minHeight: number; maxHeight: number }
      }
  )

const CUSTOM = 'custom'
const CUSTOM_SIZE = 'customSize'
const DEFAULT_COLUMNS = 3

type Supports = ImageGenerationSupport['modes'][string]['supports']

/** The mode that the model knows: the wanted one, else its first. */
export function getEffectiveMode(
  support: ImageGenerationSupport | null | undefined,
  mode = 'generate',
): string | undefined {
  if (!support) return undefined
  return support.modes[mode] ? mode : Object.keys(support.modes)[0]
}

export function imageGenerationToFields(
  support: ImageGenerationSupport | null | undefined,
  { mode }: { mode?: string } = {},
): PaintingConfigItem[] {
  const effective = getEffectiveMode(support, mode)
  const supports = effective === undefined ? undefined : support?.modes[effective]?.supports
  return Object.entries(supports ?? {}).map(([key, spec]) => specToField(key, spec, supports!))
}

export function specToField(key: string, spec: ImageParamSpec, supports: Supports): PaintingConfigItem {
  const [title, tooltip] = LABEL_KEYS[key] ?? [key]
  const common = { key, title, ...(tooltip && { tooltip }) }
  switch (spec.type) {
    case 'switch':
      return { ...common, type: 'switch', initialValue: spec.default ?? false }
    case 'text':
      return { ...common, type: spec.multiline ? 'textarea' : 'input' }
    case 'range': {
      const { min, max, step } = spec
      const initialValue = spec.default ?? min
      return { ...common, type: 'slider', min, max, initialValue, ...(step !== undefined && { step }) }
    }
    case 'enum': {
      const options = toOptions(spec.options, isPaired(key, supports))
      const initialValue = spec.default
      return spec.render === 'chips'
        ? { ...common, type: 'sizeChips', options, initialValue, columns: spec.columns ?? DEFAULT_COLUMNS }
        : { ...common, type: 'select', options, initialValue }
    }
    case 'size': {
      const { minSide, maxSide, pairedEnumKey } = spec
      return {
        type: 'customSize',
        key,
        widthKey: `${key}_width`,
        heightKey: `${key}_height`,
        sizeKey: pairedEnumKey ?? 'size',
        validation: { minWidth: minSide, maxWidth: maxSide, minHeight: minSide, maxHeight: maxSide },
        ...(pairedEnumKey && { condition: (params: Params) => params[pairedEnumKey] === CUSTOM }),
      }
    }
  }
}

/** Whether "custom" among its values leads to free width and height. */
function isPaired(key: string, supports: Supports): boolean {
  const size = supports[CUSTOM_SIZE]
  return size?.type === 'size' && key === (size.pairedEnumKey ?? 'size')
}

function toOptions(values: readonly string[], hasCustom: boolean): PaintingOption[] {
  const custom = { value: CUSTOM, labelKey: 'paintings.custom_size' }
  const options = values.map((value): PaintingOption => {
    const labelKey = OPTION_LABEL_KEYS[value]
    if (hasCustom && value === CUSTOM) return custom
    return labelKey ? { value, labelKey } : { value, label: value }
  })
  return hasCustom && !values.includes(CUSTOM) ? [...options, custom] : options
}

// ---- sizes and ratios -----------------------------------------------------------------------------------

const SIZE_KEYS = new Set(['size', 'imageResolution', 'aspectRatio'])
const RATIO = /^(?:ASPECT_)?(\d+)[:_](\d+)$/i

export function parseRatio(value: string): [width: number, height: number] | undefined {
  const found = /^(\d+)[x×](\d+)$/i.exec(value) ?? RATIO.exec(value)
  return found ? [Number(found[1]), Number(found[2])] : undefined
}

function parseDims(text: string): string | undefined {
  const found = /^\s*(\d+)\s*[x×]\s*(\d+)\s*$/i.exec(text)
  return found ? `${found[1]}×${found[2]}` : undefined
}

/** As short as a chip wants it: "16:9", "Square" or "1024×1024". */
export function deriveChipLabel(label: string, value: string): string {
  const ratio = RATIO.exec(value)
  if (ratio) return `${Number(ratio[1])}:${Number(ratio[2])}`
  const named = /^(.*)[(（]([^()（）]*)[)）]\s*$/.exec(label)
  if (named && parseDims(named[2]!)) return named[1]!.trim()
  return parseDims(value) ?? label
}

const valueOf = (item: PaintingConfigItem, params: Params) => params[item.key] ?? item.initialValue
const isShown = (item: PaintingConfigItem, params: Params) => item.condition?.(params) ?? true

function customSides(params: Params): [number, number] | undefined {
  const [width, height] = [Number(params[`${CUSTOM_SIZE}_width`]), Number(params[`${CUSTOM_SIZE}_height`])]
  return width > 0 && height > 0 ? [width, height] : undefined
}

/** Width by height, as far as the values tell it. */
export function resolveRatio(params: Params, items: readonly PaintingConfigItem[]): number | undefined {
  let isAuto = false
  for (const item of items) {
    if (!SIZE_KEYS.has(item.key) || !isShown(item, params)) continue
    const value = valueOf(item, params)
    if (value === 'auto') isAuto = true
    const sides = value === CUSTOM ? customSides(params) : typeof value === 'string' && parseRatio(value)
    if (sides && sides[0] > 0 && sides[1] > 0) return sides[0] / sides[1]
  }
  return isAuto ? 1 : undefined
}

type Translate = (key: string) => string

/** What the closed button says of the values. */
export function paramsSummary(
  params: Params,
  items: readonly PaintingConfigItem[],
  translate: Translate,
): string {
  return (
    items
      .filter((item) => ['select', 'sizeChips', 'slider'].includes(item.type) && isShown(item, params))
      // What the service chooses by itself needs no word.
      .filter((item) => String(valueOf(item, params)).toLowerCase() !== 'auto')
      .map((item) => formatSummaryValue(item, valueOf(item, params), params, translate))
      .filter(Boolean)
      .join(' · ')
  )
}

export function formatSummaryValue(
  item: PaintingConfigItem,
  value: ParamValue | undefined,
  params: Params,
  translate: Translate,
): string {
  if (value === undefined || value === '') return ''
  if (SIZE_KEYS.has(item.key) && value === CUSTOM) return customSides(params)?.join('×') ?? ''
  const label = labelOf(item, value, translate)
  return SIZE_KEYS.has(item.key) ? deriveChipLabel(label, String(value)) : label
}

function labelOf(item: PaintingConfigItem, value: ParamValue, translate: Translate): string {
  const options = 'options' in item ? item.options : []
  const option = options.find((other) => other.value === String(value))
  return option?.labelKey ? translate(option.labelKey) : (option?.label ?? String(value))
}

// ---- another model --------------------------------------------------------------------------------------

const keysOf = (item: PaintingConfigItem): string[] =>
  item.type === 'customSize' ? [item.key, item.widthKey, item.heightKey, item.sizeKey] : [item.key]

/** What another model takes of the values stays; the rest is set anew. */
export function resetParams(
  params: Params,
  before: readonly PaintingConfigItem[],
  after: readonly PaintingConfigItem[],
): Params {
  if (after.length === 0) return params
  const known = new Set(after.flatMap(keysOf))
  const next: Record<string, ParamValue | undefined> = { ...params }
  for (const key of before.flatMap(keysOf)) if (!known.has(key)) delete next[key]
  for (const item of after) {
    if (item.type === 'customSize') continue
    const value = next[item.key]
    const isEmpty = value === undefined || value === ''
    if (isEmpty ? item.initialValue !== undefined : !fits(item, value)) next[item.key] = item.initialValue
  }
  return next
}

function fits(item: PaintingConfigItem, value: ParamValue): boolean {
  if ('options' in item) return item.options.some((option) => option.value === String(value))
  if (item.type !== 'slider') return true
  return typeof value === 'number' && value >= item.min && value <= item.max
}
