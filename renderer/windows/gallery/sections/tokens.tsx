import { Example, type GallerySection } from '../section'

const surfaces = [
  ['bg-sidebar', 'text-foreground'],
  ['bg-background', 'text-foreground'],
  ['bg-card', 'text-card-foreground'],
  ['bg-popover', 'text-popover-foreground'],
  ['bg-muted', 'text-muted-foreground'],
  ['bg-secondary', 'text-secondary-foreground'],
  ['bg-accent', 'text-accent-foreground'],
  ['bg-selected', 'text-primary'],
] as const

const fills = [
  ['bg-primary', 'text-primary-foreground'],
  ['bg-solid', 'text-solid-foreground'],
  ['bg-destructive', 'text-destructive-foreground'],
  ['bg-success', 'text-success-foreground'],
  ['bg-warning', 'text-warning-foreground'],
  ['bg-info', 'text-info-foreground'],
] as const

const texts = [
  'text-foreground',
  'text-muted-foreground',
  'text-foreground-tertiary',
  'text-link',
  'text-primary',
  'text-destructive',
  'text-success',
  'text-warning',
  'text-info',
]

const sizes = ['text-2xl', 'text-xl', 'text-lg', 'text-base', 'text-sm', 'text-xs', 'text-2xs']
const radii = ['rounded-sm', 'rounded-md', 'rounded-lg', 'rounded-xl', 'rounded-2xl']
const shadows = ['shadow-xs', 'shadow-md', 'shadow-lg', 'shadow-xl']

function Swatch({ fill, text }: { fill: string; text: string }) {
  return (
    <div
      className={`flex h-16 w-36 flex-col justify-end rounded-lg border px-3 py-2 text-xs ${fill} ${text}`}
    >
      {fill.replace('bg-', '')}
    </div>
  )
}

function Examples() {
  return (
    <>
      <Example title="Surfaces">
        {surfaces.map(([fill, text]) => (
          <Swatch key={fill} fill={fill} text={text} />
        ))}
      </Example>
      <Example title="Fills">
        {fills.map(([fill, text]) => (
          <Swatch key={fill} fill={fill} text={text} />
        ))}
      </Example>
      <Example title="Text colours" className="gap-x-6">
        {texts.map((text) => (
          <span key={text} className={`text-sm ${text}`}>
            {text.replace('text-', '')}
          </span>
        ))}
      </Example>
      <Example title="Type" className="flex-col items-start gap-1.5">
        {sizes.map((size) => (
          <span key={size} className={size}>
            {size.replace('text-', '')}: what the program says, and what people write
          </span>
        ))}
        <span className="font-mono text-sm">mono: const answer = await ask(question)</span>
      </Example>
      <Example title="Corners and depth">
        {radii.map((radius) => (
          <div
            key={radius}
            className={`flex h-14 w-24 items-center justify-center border bg-muted text-xs ${radius}`}
          >
            {radius.replace('rounded-', '')}
          </div>
        ))}
        {shadows.map((shadow) => (
          <div
            key={shadow}
            className={`mx-2 flex h-14 w-24 items-center justify-center rounded-xl border bg-popover text-xs ${shadow}`}
          >
            {shadow.replace('shadow-', '')}
          </div>
        ))}
      </Example>
    </>
  )
}

export default { title: 'Colour, type and depth', group: 'Foundations', Examples } satisfies GallerySection
