import { InfoIcon, SettingsIcon } from 'lucide-react'
import { useState } from 'react'

import {
  Button,
  HelpTooltip,
  HoverCard,
  HoverCardContent,
  HoverCardTrigger,
  InfoTooltip,
  Kbd,
  KbdGroup,
  NormalTooltip,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Selector,
  Tooltip,
  UiDataSlot,
  WarnTooltip,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const modes = [
  { value: 0, label: 'Off' },
  { value: 1, label: 'When asked' },
  { value: 2, label: 'Always' },
]

function Examples() {
  const [mode, setMode] = useState(1)
  return (
    <>
      <Example title="Tooltip">
        {(['top', 'bottom', 'left', 'right', 'top-start', 'bottom-end'] as const).map((placement) => (
          <Tooltip key={placement} content={`Opens at ${placement}`} placement={placement}>
            <Button variant="outline">{placement}</Button>
          </Tooltip>
        ))}
        <Tooltip
          content={
            <span className="flex items-center gap-2">
              Settings
              <KbdGroup>
                <Kbd>Ctrl</Kbd>
                <Kbd>,</Kbd>
              </KbdGroup>
            </span>
          }
        >
          <Button variant="ghost" size="icon" aria-label="Settings" data-shot="shortcut" data-shot-by="hover">
            <SettingsIcon aria-hidden />
          </Button>
        </Tooltip>
        <NormalTooltip
          content="A long text breaks into lines, so that it stays close to what it explains and never covers half of the page."
          side="bottom"
        >
          <Button variant="outline" data-shot="long" data-shot-by="hover">
            Long text
          </Button>
        </NormalTooltip>
      </Example>
      <Example title="Glyphs that explain">
        <HelpTooltip content="What the temperature does" />
        <InfoTooltip content="Counted in tokens" />
        <WarnTooltip content="This model will be retired in March" />
      </Example>
      <Example title="Hover card">
        <HoverCard openDelay={150} closeDelay={100}>
          <HoverCardTrigger asChild>
            <UiDataSlot>
              <a href="#tooltips" className="text-link underline" data-shot="card" data-shot-by="hover">
                example.org
              </a>
            </UiDataSlot>
          </HoverCardTrigger>
          <HoverCardContent align="start">
            <p className="font-medium">How tides work</p>
            <p className="mt-1 text-sm text-muted-foreground">
              The moon pulls on the near side of the sea more than on the far one.
            </p>
          </HoverCardContent>
        </HoverCard>
      </Example>
      <Example title="Popover" note='mountStrategy="lazy-keep" keeps what was typed inside.'>
        <Popover>
          <PopoverTrigger asChild>
            <UiDataSlot>
              <Button variant="outline" data-shot="popover">
                <InfoIcon aria-hidden />
                Details
              </Button>
            </UiDataSlot>
          </PopoverTrigger>
          <PopoverContent aria-label="Details" align="start">
            <p className="text-sm">1,204 tokens in, 380 out. The answer took 4.1 seconds.</p>
          </PopoverContent>
        </Popover>
      </Example>
      <Example title="Selector" className="text-sm">
        Search the web:
        <Selector
          aria-label="Search the web"
          data-shot="selector"
          options={modes}
          value={mode}
          onChange={setMode}
          placement="bottomLeft"
        />
      </Example>
    </>
  )
}

export default { title: 'Tooltips and popovers', group: 'Overlays', Examples } satisfies GallerySection
