import { type ComponentType, lazy, Suspense } from 'react'

import type { DiagramPreviewProps } from '@renderer/components/diagrams'

const diagram = (
  pick: (views: typeof import('@renderer/components/diagrams')) => ComponentType<DiagramPreviewProps>,
) => lazy(async () => ({ default: pick(await import('@renderer/components/diagrams')) }))

const MermaidPreview = diagram(({ MermaidPreview: view }) => view)
const GraphvizPreview = diagram(({ GraphvizPreview: view }) => view)
const PlantUmlPreview = diagram(({ PlantUmlPreview: view }) => view)
const SvgPreview = diagram(({ SvgPreview: view }) => view)

/** The languages whose code describes a picture. */
const SPECIAL_VIEWS = {
  mermaid: MermaidPreview,
  dot: GraphvizPreview,
  graphviz: GraphvizPreview,
  plantuml: PlantUmlPreview,
  puml: PlantUmlPreview,
  svg: SvgPreview,
}

export type SpecialKind = keyof typeof SPECIAL_VIEWS

export function getSpecialKind(language: string, code: string): SpecialKind | undefined {
  const name = language.toLowerCase()
  if (Object.hasOwn(SPECIAL_VIEWS, name)) return name as SpecialKind
  return name === 'xml' && /^\s*(?:<\?xml[^>]*>\s*)?<svg[\s>]/i.test(code) ? 'svg' : undefined
}

/** PlantUML is drawn by a server, if the user has chosen one. */
export const canBeDrawn = (kind: SpecialKind, plantUmlServer: string): boolean =>
  plantUmlServer !== '' || !/^p(?:lant)?uml$/.test(kind)

/** The picture that the code describes. */
export function SpecialView({ kind, ...rest }: DiagramPreviewProps & { kind: SpecialKind }) {
  const View = SPECIAL_VIEWS[kind]
  return (
    <Suspense fallback={<div className="min-h-8" />}>
      <View {...rest} />
    </Suspense>
  )
}
