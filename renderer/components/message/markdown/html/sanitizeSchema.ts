import { defaultSchema, type Options as Schema } from 'rehype-sanitize'

const words = (text: string) => text.trim().split(/\s+/)

/** What a drawing is made of. Nothing that runs, links or loads; no animation, which could change an address later. */
const SVG_ELEMENTS = words(`
  svg g defs symbol use title desc
  path rect circle ellipse line polyline polygon text tspan textPath
  linearGradient radialGradient stop clipPath mask pattern marker
  filter feBlend feColorMatrix feComponentTransfer feComposite feConvolveMatrix feDiffuseLighting feDisplacementMap
  feDistantLight feDropShadow feFlood feFuncA feFuncB feFuncG feFuncR feGaussianBlur feMerge feMergeNode feMorphology
  feOffset fePointLight feSpecularLighting feSpotLight feTile feTurbulence
`)

const SVG_ATTRIBUTES = words(`
  viewBox preserveAspectRatio xmlns x y x1 y1 x2 y2 cx cy r rx ry fx fy fr dx dy d points pathLength offset
  href xLinkHref transform gradientTransform gradientUnits patternTransform patternUnits patternContentUnits
  clipPathUnits maskUnits maskContentUnits spreadMethod markerWidth markerHeight markerUnits orient refX refY
  fill fillOpacity fillRule stroke strokeWidth strokeOpacity strokeLineCap strokeLineJoin strokeMiterLimit
  strokeDashArray strokeDashOffset vectorEffect paintOrder opacity stopColor stopOpacity clipPath clipRule mask filter markerStart markerMid markerEnd
  display visibility shapeRendering textRendering colorInterpolationFilters
  fontFamily fontSize fontStyle fontWeight fontVariant fontStretch textAnchor textLength lengthAdjust letterSpacing
  wordSpacing textDecoration dominantBaseline alignmentBaseline baselineShift startOffset writingMode rotate
  filterUnits primitiveUnits in in2 result stdDeviation mode type values operator k1 k2 k3 k4 radius
  floodColor floodOpacity lightingColor surfaceScale diffuseConstant specularConstant specularExponent azimuth
  elevation z pointsAtX pointsAtY pointsAtZ limitingConeAngle baseFrequency numOctaves seed stitchTiles scale
  xChannelSelector yChannelSelector edgeMode kernelMatrix order bias divisor targetX targetY preserveAlpha
  tableValues slope intercept amplitude exponent
`)

const ALERTS = ['note', 'tip', 'important', 'warning', 'caution'].map((kind) => `markdown-alert-${kind}`)
const hrefProtocols = [...(defaultSchema.protocols?.href ?? []), 'http', 'https']

function merge<Item>(...lists: (readonly Item[] | null | undefined)[]): Item[] {
  return [...new Set(lists.flatMap((list) => list ?? []))]
}

/** What the HTML of a text may be, in addition to what `schema` lets through. */
export function createMarkdownSanitizeSchema(schema: Schema = defaultSchema): Schema {
  const attributes = schema.attributes ?? {}
  const ofSup = (attributes.sup ?? []).filter(
    (entry) => (Array.isArray(entry) ? entry[0] : entry) !== 'dataCitation',
  )
  return {
    ...schema,
    tagNames: merge(schema.tagNames, ['span', 'u', 'mark'], SVG_ELEMENTS),
    // Anywhere else it would become that of the window.
    ancestors: { ...schema.ancestors, title: ['svg'] },
    strip: merge(schema.strip, ['style', 'foreignObject']),
    attributes: {
      ...attributes,
      ...Object.fromEntries(SVG_ELEMENTS.map((name) => [name, merge(attributes[name], SVG_ATTRIBUTES)])),
      code: merge([['className', /^language-./, 'math-inline', 'math-display']], attributes.code),
      div: merge(attributes.div, [['className', 'markdown-alert', ...ALERTS]]),
      p: merge(attributes.p, [['className', 'markdown-alert-title']]),
      // The places of the composer's tokens in a question.
      span: merge(attributes.span, [
        'data-composer-token-index',
        'dataComposerTokenIndex',
        'data-composer-token-block',
        'dataComposerTokenBlock',
      ]),
      sup: merge(ofSup, [['dataCitation', /^[1-9]\d*$/]]),
    },
    protocols: {
      ...schema.protocols,
      href: hrefProtocols,
      xlinkHref: hrefProtocols,
      xLinkHref: hrefProtocols,
      'xlink:href': hrefProtocols,
      src: merge(schema.protocols?.src, ['data']),
    },
  }
}
