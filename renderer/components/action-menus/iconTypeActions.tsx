import { CheckIcon } from 'lucide-react'

import {
  RESOURCE_ICON_TYPE_LABEL_KEYS,
  RESOURCE_ICON_TYPE_OPTIONS,
  type ResourceIconType,
} from '../entity-icon'
import { createAction, type ResolvedAction } from './actions'

type Translate = (key: string) => string

/** The room of the check, so that all labels begin at the same edge. */
const checkOr = (isChecked: boolean, name: string) =>
  isChecked ? <CheckIcon aria-hidden size={14} /> : <span data-ui={name} className="size-4" />

/** The ways in which icons can look, for a submenu. */
export const buildResolvedIconTypeActions = (
  parentId: string,
  current: ResourceIconType,
  t: Translate,
  onChoose?: (type: ResourceIconType) => unknown,
): ResolvedAction[] =>
  RESOURCE_ICON_TYPE_OPTIONS.map((type) =>
    createAction({
      id: `${parentId}.${type}`,
      label: t(RESOURCE_ICON_TYPE_LABEL_KEYS[type]),
      icon: checkOr(type === current, 'chat.build-resolved-icon-type'),
      run: () => onChoose?.(type),
    }),
  )
