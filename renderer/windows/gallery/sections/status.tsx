import { CheckIcon } from 'lucide-react'

import {
  Alert,
  Badge,
  Button,
  CircularProgress,
  DotsLoader,
  IndicatorLight,
  Kbd,
  KbdGroup,
  Skeleton,
  Spinner,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const alerts = [
  ['info', 'A new version is ready', 'It is installed at the next start.'],
  ['success', 'The connection works', 'The service answered in 240 ms.'],
  ['warning', 'This model will be retired', 'Choose another one before the end of March.'],
  ['error', 'The file could not be read', 'It may have been moved or deleted.'],
] as const

function Examples() {
  return (
    <>
      <Example title="Alerts" className="grid grid-cols-2">
        {alerts.map(([type, message, description]) => (
          <Alert
            key={type}
            type={type}
            message={message}
            description={description}
            showIcon
            action={
              type === 'error' && (
                <Button variant="outline" size="xs">
                  Try again
                </Button>
              )
            }
          />
        ))}
        <Alert message="Without a glyph and without more words" />
      </Example>
      <Example title="Badges">
        {(['default', 'secondary', 'destructive', 'outline'] as const).map((variant) => (
          <Badge key={variant} variant={variant}>
            {variant}
          </Badge>
        ))}
        <Badge variant="outline" className="text-success">
          <CheckIcon aria-hidden />
          Indexed
        </Badge>
        <Badge asChild variant="secondary">
          <a href="#status">A link</a>
        </Badge>
      </Example>
      <Example title="Busy" className="gap-6">
        <Spinner text="Searching the notes" />
        <DotsLoader />
        <DotsLoader size={6} speed={0.8} color="var(--primary)" />
        <div className="flex w-64 items-center gap-3">
          <Skeleton className="size-8 rounded-full" />
          <div className="grid flex-1 gap-2">
            <Skeleton className="h-3 w-full" />
            <Skeleton className="h-3 w-2/3" />
          </div>
        </div>
      </Example>
      <Example title="Progress" className="gap-6">
        <CircularProgress
          value={62}
          size={72}
          strokeWidth={6}
          showLabel
          renderLabel={(value) => `${value}%`}
        />
        <CircularProgress value={25} size={48} circleStrokeWidth={2} progressStrokeWidth={5} />
        <CircularProgress value={100} size={32} strokeWidth={4} progressClassName="stroke-success" />
      </Example>
      <Example title="Indicator lights" className="gap-5 text-sm">
        <span className="flex items-center gap-2">
          <IndicatorLight color="green" /> Running
        </span>
        <span className="flex items-center gap-2">
          <IndicatorLight color="var(--warning)" animation={false} /> Waiting
        </span>
        <span className="flex items-center gap-2">
          <IndicatorLight color="var(--muted-foreground)" animation={false} shadow={false} size={6} /> Off
        </span>
      </Example>
      <Example title="Key caps">
        <KbdGroup>
          <Kbd>Ctrl</Kbd>
          <Kbd>Shift</Kbd>
          <Kbd>K</Kbd>
        </KbdGroup>
        <Kbd>⌘</Kbd>
        <Kbd>Esc</Kbd>
      </Example>
    </>
  )
}

export default { title: 'Status', group: 'Feedback', Examples } satisfies GallerySection
