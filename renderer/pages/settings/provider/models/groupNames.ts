import { QUOR_PROVIDER_ID } from '@shared/data/presets/quor'
import type { TFunction } from 'i18next'

/** The one service that names its groups for readers, and in Chinese. */
const QUOR_GROUPS = { 对话: 'models.groups.chat', 生图: 'models.groups.images' } as const

const isQuorGroup = (group: string): group is keyof typeof QUOR_GROUPS => Object.hasOwn(QUOR_GROUPS, group)

/** A group of models as people read it. */
export const getModelGroupName = (t: TFunction, providerId: string, group: string): string =>
  providerId === QUOR_PROVIDER_ID && isQuorGroup(group) ? t(QUOR_GROUPS[group]) : group
