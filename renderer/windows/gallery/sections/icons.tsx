import { useEffect, useState } from 'react'

import { IconAvatar, loadProviderIconCatalog } from '@renderer/assets/logos'
import {
  BackToMainWindowIcon,
  BracesVariableIcon,
  CopyIcon,
  CursorIcon,
  DeleteIcon,
  DynamicIcon,
  EditIcon,
  FilePngIcon,
  FileSvgIcon,
  FinderIcon,
  Icon,
  type IconObject,
  JoplinIcon,
  LoadingIcon,
  McpLogo,
  OpenClawIcon,
  OpenInNewWindowIcon,
  RefreshIcon,
  ResetIcon,
  SiyuanIcon,
  VsCodeIcon,
  ZedIcon,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const own = {
  BracesVariableIcon,
  LoadingIcon,
  FileSvgIcon,
  FilePngIcon,
  BackToMainWindowIcon,
  OpenInNewWindowIcon,
  OpenClawIcon,
  CopyIcon,
  DeleteIcon,
  EditIcon,
  RefreshIcon,
  ResetIcon,
}
const programs = { FinderIcon, CursorIcon, VsCodeIcon, ZedIcon, JoplinIcon, SiyuanIcon, McpLogo }
const files = [
  'html',
  'css',
  'javascript',
  'typescript',
  'json',
  'markdown',
  'python',
  'svg',
  'xml',
  'text',
] as const

function Examples() {
  const [logos, setLogos] = useState<[string, IconObject | undefined][]>([])
  useEffect(() => {
    void loadProviderIconCatalog().then((catalog) => setLogos(Object.entries(catalog)))
  }, [])
  return (
    <>
      <Example title="Own glyphs" className="gap-5">
        {Object.entries(own).map(([name, Glyph]) => (
          <span key={name} title={name} className="text-xl">
            <Glyph size="1.25rem" />
          </span>
        ))}
      </Example>
      <Example title="Programs" className="gap-5">
        {Object.entries(programs).map(([name, Glyph]) => (
          <span key={name} title={name}>
            <Glyph className="size-8" />
          </span>
        ))}
      </Example>
      <Example title="By name" className="gap-5 text-2xl">
        <DynamicIcon name="wand-sparkles" size={24} />
        <DynamicIcon name="no-such-icon" fallback={<OpenClawIcon size={24} />} />
        {files.map((file) => (
          <Icon key={file} icon={`file:${file}`} />
        ))}
      </Example>
      <Example title="Logos">
        {logos.map(
          ([key, Logo]) => Logo && <IconAvatar key={key} icon={Logo} size={44} className="border" />,
        )}
      </Example>
      <Example title="Logos as they are">
        {logos.map(([key, Logo]) => Logo && <Logo key={key} className="size-11" />)}
      </Example>
    </>
  )
}

export default { title: 'Icons and logos', group: 'Foundations', Examples } satisfies GallerySection
