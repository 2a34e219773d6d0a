import { useTranslation } from 'react-i18next'

import { PageSidePanel, PageSidePanelItem, SegmentedControl, Switch } from '@renderer/components/kit'
import { useSetting } from '@renderer/components/settings'

import { CustomLanguageList } from './CustomLanguageList'
import { TranslatePromptField } from './TranslatePromptField'

const METHODS = ['auto', 'franc', 'llm'] as const

interface TranslateSettingsProps {
  open: boolean
  onClose: () => void
}

/** How the page translates and shows it. */
export function TranslateSettings({ open, onClose }: TranslateSettingsProps) {
  const { t } = useTranslation()
  const [rendersMarkdown, setRendersMarkdown] = useSetting('feature.translate.page.render_markdown')
  const [syncsScroll, setSyncsScroll] = useSetting('feature.translate.page.scroll_sync')
  const [method, setMethod] = useSetting('feature.translate.auto_detection_method')
  const renderSwitch = (label: string, isOn: boolean, change: (isOn: boolean) => Promise<boolean>) => (
    <PageSidePanelItem
      title={label}
      action={
        <Switch aria-label={label} checked={isOn} onCheckedChange={(checked) => void change(checked)} />
      }
    />
  )
  return (
    <PageSidePanel
      open={open}
      onClose={onClose}
      title={t('translate.settings.title')}
      bodyClassName="[&>div]:flex [&>div]:flex-col [&>div]:gap-6"
    >
      <div className="flex flex-col gap-6">
        <div className="flex flex-col gap-4">
          {renderSwitch(t('translate.settings.markdown'), rendersMarkdown, setRendersMarkdown)}
          {renderSwitch(t('translate.settings.scroll_sync'), syncsScroll, setSyncsScroll)}
          <PageSidePanelItem
            title={t('translate.settings.detection.title')}
            description={t(`translate.settings.detection.${method}_help`)}
          >
            <SegmentedControl
              size="sm"
              aria-label={t('translate.settings.detection.title')}
              value={method}
              onValueChange={(value) => void setMethod(value)}
              options={METHODS.map((value) => ({
                value,
                label: t(`translate.settings.detection.${value}`),
              }))}
            />
          </PageSidePanelItem>
        </div>
        <TranslatePromptField />
        <CustomLanguageList />
      </div>
    </PageSidePanel>
  )
}
