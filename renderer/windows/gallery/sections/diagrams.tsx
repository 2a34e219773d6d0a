import { GraphvizPreview, MermaidPreview, SvgPreview } from '@renderer/components/diagrams'

import { Example, type GallerySection } from '../section'

const FLOW =
  'flowchart LR\n  Question --> Known{Known?}\n  Known -- yes --> Answer\n  Known -- no --> Search --> Known'

export default {
  title: 'Diagrams',
  group: 'Content',
  Examples: () => (
    <>
      <Example title="Mermaid" note="Follows the theme of the window." className="grid">
        <MermaidPreview enableToolbar>{FLOW}</MermaidPreview>
      </Example>
      <Example title="Graphviz" className="grid">
        <GraphvizPreview enableToolbar>{'digraph { rankdir=LR; a -> b -> c; a -> c }'}</GraphvizPreview>
      </Example>
      <Example title="SVG" className="grid max-w-40">
        <SvgPreview>
          {'<svg viewBox="0 0 20 20"><circle cx="10" cy="10" r="8" fill="teal"/></svg>'}
        </SvgPreview>
      </Example>
      <Example title="A source with a mistake" className="grid">
        <MermaidPreview>{'flowchart LR\n  A --> ['}</MermaidPreview>
      </Example>
    </>
  ),
} satisfies GallerySection
