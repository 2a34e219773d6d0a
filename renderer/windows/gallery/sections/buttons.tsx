import { ArrowUpIcon, FolderOpenIcon, PlusIcon, SettingsIcon, TrashIcon } from 'lucide-react'

import {
  Button,
  ButtonGroup,
  type ButtonSize,
  type ButtonVariant,
  FileButton,
  IconButton,
  toast,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const variants: ButtonVariant[] = [
  'emphasis',
  'default',
  'secondary',
  'outline',
  'ghost',
  'destructive',
  'link',
]
const textSizes: ButtonSize[] = ['xs', 'sm', 'default', 'lg']
const iconSizes: ButtonSize[] = ['icon-sm', 'icon-navbar', 'icon', 'icon-lg']

function Examples() {
  return (
    <>
      <Example title="Variants">
        {variants.map((variant) => (
          <Button key={variant} variant={variant}>
            {variant}
          </Button>
        ))}
      </Example>
      <Example title="With a glyph">
        <Button variant="emphasis">
          <ArrowUpIcon aria-hidden />
          Send
        </Button>
        <Button>
          <PlusIcon aria-hidden />
          New assistant
        </Button>
        <Button variant="outline">
          <FolderOpenIcon aria-hidden />
          Choose folder
        </Button>
        <Button variant="destructive">
          <TrashIcon aria-hidden />
          Delete
        </Button>
      </Example>
      <Example title="Sizes">
        {textSizes.map((size) => (
          <Button key={size} size={size} variant="outline">
            {size}
          </Button>
        ))}
        {iconSizes.map((size) => (
          <Button key={size} size={size} variant="ghost" aria-label={size}>
            <SettingsIcon aria-hidden />
          </Button>
        ))}
      </Example>
      <Example title="Disabled">
        {variants.map((variant) => (
          <Button key={variant} variant={variant} disabled>
            {variant}
          </Button>
        ))}
      </Example>
      <Example title="Busy">
        {textSizes.map((size) => (
          <Button key={size} size={size} loading>
            Saving
          </Button>
        ))}
      </Example>
      <Example title="Groups">
        <ButtonGroup aria-label="Loose">
          <Button variant="secondary">Day</Button>
          <Button variant="ghost">Week</Button>
          <Button variant="ghost">Month</Button>
        </ButtonGroup>
        <ButtonGroup attached aria-label="Attached">
          <Button variant="outline">Left</Button>
          <Button variant="outline">Centre</Button>
          <Button variant="outline">Right</Button>
        </ButtonGroup>
      </Example>
      <Example title="IconButton">
        <IconButton label="Open the folder">
          <FolderOpenIcon aria-hidden />
        </IconButton>
        <IconButton label="Delete" disabled>
          <TrashIcon aria-hidden />
        </IconButton>
      </Example>
      <Example title="FileButton">
        <FileButton
          label="Choose a picture"
          accept="image/*"
          onFile={({ name }) => void toast.success(name)}
        />
      </Example>
    </>
  )
}

export default { title: 'Buttons', group: 'Actions', Examples } satisfies GallerySection
