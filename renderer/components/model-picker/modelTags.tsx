import { MODALITY, type Modality, type Model, MODEL_CAPABILITY, isFreeModel } from '@shared/data/model'
import { isBuiltinWebSearchAvailable, type Provider, SERVER_TOOL } from '@shared/data/provider'
import type { TFunction } from 'i18next'
import {
  ArrowUpDownIcon,
  BoxesIcon,
  EarIcon,
  EyeIcon,
  GiftIcon,
  GlobeIcon,
  LightbulbIcon,
  type LucideIcon,
  VideoIcon,
  WrenchIcon,
} from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'

import { CustomTag, type CustomTagProps, getTagStyle, makeSheetPicture } from '@renderer/components/kit'

interface TagLook {
  icon: LucideIcon
  color: string
  /** The last part of the key of its text. */
  name: string
  /** Most say enough by their icon. */
  showLabel?: boolean
}

/** What a model can do, in the order in which its row shows it. */
const looks = {
  [MODEL_CAPABILITY.IMAGE_RECOGNITION]: { icon: EyeIcon, color: '#00b96b', name: 'vision' },
  [SERVER_TOOL.WEB_SEARCH]: { icon: GlobeIcon, color: '#1677ff', name: 'websearch' },
  [MODEL_CAPABILITY.REASONING]: { icon: LightbulbIcon, color: '#6372bd', name: 'reasoning' },
  [MODEL_CAPABILITY.FUNCTION_CALL]: { icon: WrenchIcon, color: '#f18737', name: 'function_calling' },
  [MODEL_CAPABILITY.AUDIO_RECOGNITION]: { icon: EarIcon, color: '#13c2c2', name: 'audio' },
  [MODEL_CAPABILITY.VIDEO_RECOGNITION]: { icon: VideoIcon, color: '#722ed1', name: 'video' },
  [MODEL_CAPABILITY.EMBEDDING]: { icon: BoxesIcon, color: '#FFA500', name: 'embedding', showLabel: true },
  [MODEL_CAPABILITY.RERANK]: { icon: ArrowUpDownIcon, color: '#6495ED', name: 'rerank', showLabel: true },
  free: { icon: GiftIcon, color: '#7cb305', name: 'free', showLabel: true },
} satisfies Record<string, TagLook>

export type ModelDisplayTag = keyof typeof looks
export const MODEL_DISPLAY_TAGS = Object.keys(looks) as ModelDisplayTag[]

/** Models that take such input may not say so among their capabilities. */
const INPUT_MODALITY_BY_DISPLAY_TAG: Partial<Record<ModelDisplayTag, Modality>> = {
  [MODEL_CAPABILITY.IMAGE_RECOGNITION]: MODALITY.IMAGE,
  [MODEL_CAPABILITY.AUDIO_RECOGNITION]: MODALITY.AUDIO,
  [MODEL_CAPABILITY.VIDEO_RECOGNITION]: MODALITY.VIDEO,
}

/** Without its provider nobody knows whether a model searches the web. */
export function modelMatchesDisplayTag(model: Model, tag: ModelDisplayTag, provider?: Provider): boolean {
  if (tag === 'free') return isFreeModel(model)
  if (tag === SERVER_TOOL.WEB_SEARCH)
    return provider !== undefined && isBuiltinWebSearchAvailable(model, provider)
  const modality = INPUT_MODALITY_BY_DISPLAY_TAG[tag]
  return (
    model.capabilities.includes(tag) ||
    (modality !== undefined && (model.inputModalities?.includes(modality) ?? false))
  )
}

interface DisplayTagOptions {
  showFree?: boolean
  showReasoning?: boolean
  showToolsCalling?: boolean
}

export function getModelDisplayTags(
  model: Model,
  { showFree = true, showReasoning = true, showToolsCalling = true }: DisplayTagOptions = {},
  provider?: Provider,
): ModelDisplayTag[] {
  const isHidden: Partial<Record<ModelDisplayTag, boolean>> = {
    free: !showFree,
    [MODEL_CAPABILITY.REASONING]: !showReasoning,
    [MODEL_CAPABILITY.FUNCTION_CALL]: !showToolsCalling,
  }
  return MODEL_DISPLAY_TAGS.filter((tag) => !isHidden[tag] && modelMatchesDisplayTag(model, tag, provider))
}

interface ModelTagProps extends Omit<CustomTagProps, 'color' | 'icon' | 'tooltip' | 'children'> {
  tag: ModelDisplayTag
  showTooltip?: boolean
  showLabel?: boolean
}

const getModelTagTextKey = (tag: ModelDisplayTag): string => `models.type.${looks[tag].name}`

/** The pill of one thing that a model can do. */
export const ModelTag = memo(function ModelTag({
  tag,
  size = 12,
  showTooltip = true,
  showLabel,
  ...rest
}: ModelTagProps) {
  const { t } = useTranslation()
  const { icon: Icon, color, showLabel: saysMore = false }: TagLook = looks[tag]
  const label = t(getModelTagTextKey(tag))
  return (
    <CustomTag
      size={size}
      color={color}
      icon={<Icon size={size} aria-hidden />}
      tooltip={showTooltip ? label : undefined}
      {...rest}
    >
      {(showLabel ?? saysMore) ? label : <span className="sr-only">{label}</span>}
    </CustomTag>
  )
})

const PICTURE_SIZE = 10

/** Larger than the tag, which stands in its middle. */
export const TagPicture = makeSheetPicture({
  width: 28,
  height: 20,
  loadDrawings: async () =>
    Object.fromEntries(
      MODEL_DISPLAY_TAGS.map((tag) => {
        const { icon: Icon, color } = looks[tag]
        return [
          tag,
          (_theme, place) => (
            <svg {...place} style={{ color: getTagStyle(color, PICTURE_SIZE).color }}>
              <rect x="1" y="1.67" width="26" height="16.67" rx="8.33" fill={`${color}20`} />
              <Icon x="9" y="5" size={PICTURE_SIZE} />
            </svg>
          ),
        ]
      }),
    ),
})

interface ModelTagPicturesProps {
  tags: readonly ModelDisplayTag[]
  t: TFunction
}

/** They look like small `ModelTag`s without words, but cost next to nothing: each letter of a search brings fifty of them. */
export const ModelTagPictures = memo(
  ({ tags, t }: ModelTagPicturesProps) =>
    tags.map((tag, place) => (
      <TagPicture
        key={place}
        name={tag}
        role="img"
        aria-label={t(getModelTagTextKey(tag))}
        className="-mx-px"
      >
        <ModelTag tag={tag} size={PICTURE_SIZE} showLabel={false} showTooltip={false} />
      </TagPicture>
    )),
  // Many models can do the same.
  (before, now) =>
    before.t === now.t &&
    before.tags.length === now.tags.length &&
    before.tags.every((tag, place) => tag === now.tags[place]),
)
