import type { Topic } from '@shared/data/topic'
import { PinIcon, SquarePenIcon } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandTooltip, useCommandHandler, useCommandRuntime } from '@renderer/command'
import { EmptyState, type VirtualListHandle } from '@renderer/components/kit'
import {
  compareResourceRecency,
  getResourceTimeBucket,
  ResourceList,
  type RevealRequest,
  sortRankedResourceItems,
  TIME_BUCKET_LABEL_KEYS,
  TIME_BUCKET_RANKS,
  useResourceListActions,
  useResourceListPinnedState,
} from '@renderer/components/resource-list'
import { useLatest } from '@renderer/hooks/useLatest'

import { TopicRow, type TopicRowActions } from './TopicRow'
import { useTopicActions } from './useTopicActions'
import { useTopicKeys } from './useTopicKeys'
