import { Suspense, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Accordion,
  AccordionContent,
  AccordionItem,
  AccordionTrigger,
  InfoTooltip,
} from '@renderer/components/kit'
import {
  SettingGroup,
  SettingNumber,
  SettingsContentColumn,
  SettingSelect,
  SettingSwitch,
  useSetting,
} from '@renderer/components/settings'
import { DEFAULT_WEB_SEARCH_CUTOFF_LIMIT } from '@shared/data/webSearch'

import { BlacklistSettings } from './BlacklistSettings'
import { WebSearchProviderSetting } from './WebSearchProviderSetting'

/** Who searches the web and reads pages for models, and what becomes of the results. */
export function WebSearchSettings() {
  const { t } = useTranslation()
  return (
    <SettingsContentColumn title={t('settings.menu.websearch')}>
      {/* The keys are read only now. */}
      <Suspense>
        <WebSearchProviderSetting capability="searchKeywords" />
        <WebSearchProviderSetting capability="fetchUrls" />
      </Suspense>
      <SettingGroup>
        <SettingSwitch
          preference="chat.web_search.client_tools_preferred"
          label={t('settings.tool.websearch.client_tools_preferred.label')}
          help={t('settings.tool.websearch.client_tools_preferred.description')}
        />
      </SettingGroup>
      <ResultSettings />
    </SettingsContentColumn>
  )
}

function ResultSettings() {
  const { t } = useTranslation()
  const [method] = useSetting('chat.web_search.compression.method')
  const [isOpen, setIsOpen] = useState(false)
  const limitHelp = t('settings.tool.websearch.compression.cutoff.limit.tooltip')
  return (
    <Accordion
      type="single"
      collapsible
      className="rounded-xl border bg-card"
      onValueChange={(open) => setIsOpen(open !== '')}
    >
      <AccordionItem value="advanced" className="border-none">
        <AccordionTrigger className="px-4 py-3 font-normal">{t('common.advanced_settings')}</AccordionTrigger>
        {/* It stays there while it is closed, with what is being typed. */}
        <AccordionContent forceMount hidden={!isOpen} className="divide-y border-t p-0 text-foreground">
          <SettingNumber
            preference="chat.web_search.max_results"
            label={t('settings.tool.websearch.max_results')}
            min={1}
            max={50}
          />
          <SettingSelect
            preference="chat.web_search.compression.method"
            label={t('settings.tool.websearch.compression.method.label')}
            options={[
              { value: 'none', label: t('settings.tool.websearch.compression.method.none') },
              { value: 'cutoff', label: t('settings.tool.websearch.compression.method.cutoff') },
            ]}
          />
          {method === 'cutoff' && (
            <SettingNumber
              preference="chat.web_search.compression.cutoff_limit"
              label={
                <span className="flex items-center gap-1.5">
                  {t('settings.tool.websearch.compression.cutoff.limit.label')}
                  <InfoTooltip content={limitHelp} ariaLabel={limitHelp} />
                </span>
              }
              min={1}
              step={100}
              whenEmpty={DEFAULT_WEB_SEARCH_CUTOFF_LIMIT}
            />
          )}
          <BlacklistSettings />
        </AccordionContent>
      </AccordionItem>
    </Accordion>
  )
}
