import { ChevronDownIcon, ClockIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'

import { TIME_FILTERS, type TimeFilter } from './timeFilter'
import type { EntityFilter, MessageSourceFilter, PanelMode } from './types'

const FILTER_LABEL_KEYS = {
  all: 'globalSearch.everything',
  topic: 'globalSearch.groups.topic',
  session: 'globalSearch.groups.session',
  assistant: 'globalSearch.groups.assistant',
  agent: 'globalSearch.groups.agent',
  knowledge: 'globalSearch.groups.knowledge_base',
} satisfies Record<EntityFilter | MessageSourceFilter, string>

interface FilterPillsProps<Value extends string> {
  values: readonly Value[]
  value: Value
  onChange: (value: Value) => void
}

/** What is searched; a choice of one needs none. */
export function FilterPills<Value extends EntityFilter | MessageSourceFilter>({
  values,
  value,
  onChange,
}: FilterPillsProps<Value>) {
  const { t } = useTranslation()
  if (values.length < 2) return <span />
  return (
    <div className="scroll-fade -m-1 flex min-w-0 gap-1 overflow-x-auto p-1 [--fade-axis:x] [--fade-way:right] [scrollbar-width:none]">
      {values.map((candidate) => (
        <button
          key={candidate}
          type="button"
          aria-pressed={candidate === value}
          className={cn(
            'h-8 shrink-0 rounded-full px-3 text-sm transition-colors',
            candidate === value ? 'bg-secondary font-medium' : 'text-muted-foreground hover:text-foreground',
          )}
          onClick={() => onChange(candidate)}
        >
          {t(FILTER_LABEL_KEYS[candidate as EntityFilter])}
        </button>
      ))}
    </div>
  )
}

const getTimeFilterLabelKey = (filter: TimeFilter): string => `globalSearch.timeFilter.${filter}`
const getTimeFilterAriaLabelKey = (mode: PanelMode): string =>
  mode === 'search' ? 'globalSearch.timeFilter.label' : 'globalSearch.timeFilter.messageLabel'

interface TimeFilterDropdownProps {
  timeFilter: TimeFilter
  panelMode: PanelMode
  onSelect: (filter: TimeFilter) => void
}

export function TimeFilterDropdown({ timeFilter, panelMode, onSelect }: TimeFilterDropdownProps) {
  const { t } = useTranslation()
  const label = t(getTimeFilterLabelKey(timeFilter))
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          className="font-normal text-muted-foreground"
          aria-label={labelled(t(getTimeFilterAriaLabelKey(panelMode)), label)}
        >
          <ClockIcon aria-hidden size={14} />
          {label}
          <ChevronDownIcon aria-hidden size={14} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        <DropdownMenuRadioGroup value={timeFilter} onValueChange={(value) => onSelect(value as TimeFilter)}>
          {TIME_FILTERS.map((filter) => (
            <DropdownMenuRadioItem key={filter} value={filter}>
              {t(getTimeFilterLabelKey(filter))}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
