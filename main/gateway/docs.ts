import { type Context, Hono } from 'hono'
import { z } from 'zod'

import type { AppLanguage } from '@shared/data/preference'
import { appLanguageOptions, isAppLanguage } from '@shared/data/preference/languages'

import { application } from '../core/application'
import { getAppLanguage, t } from '../core/i18n'
import { DOCS_PATH, type GatewayRoute, guardedRoutes, openRoutes } from './routes'

/**
 * A page on which people read what the gateway can do, and try it. All of it comes from this computer: the page is where
 * they enter their key.
 */
export const docs = new Hono()
  .get(`${DOCS_PATH}/json`, (c) => c.json(buildOpenApiDocument(languageOf(c), getServerUrl())))
  .get(`${DOCS_PATH}/viewer.js`, async (c) => {
    const { default: viewer } = await import('rapidoc?raw')
    return c.body(viewer, 200, { 'content-type': 'text/javascript; charset=utf-8' })
  })
  .get(DOCS_PATH, (c) => {
    const sources = [
      "default-src 'none'",
      `connect-src 'self' ${getServerUrl()}`,
      "script-src 'self' 'unsafe-inline'",
      "style-src 'unsafe-inline'",
      'img-src data:',
      "frame-ancestors 'none'",
    ]
    return c.html(renderDocsPage(languageOf(c)), 200, { 'content-security-policy': sources.join('; ') })
  })

function languageOf(c: Context): AppLanguage {
  const wanted = c.req.query('lang')
  return wanted !== undefined && isAppLanguage(wanted) ? wanted : getAppLanguage()
}

/** By the settings, however the page was reached. */
function getServerUrl(): string {
  const { host, port } = application.get('ApiGatewayService').getCurrentConfig()
  // "Every address" is none that a browser could turn to.
  const name = host === '0.0.0.0' || host === '::' ? '127.0.0.1' : host
  return `http://${name.includes(':') ? `[${name}]` : name}:${port}`
}

// ---- the document -------------------------------------------------------------------------------------------

const TAGS = { openai: 'OpenAI', anthropic: 'Anthropic', gemini: 'Gemini', zentri: 'Vorelith' }

function buildOpenApiDocument(language: AppLanguage, serverUrl: string): object {
  const text = (key: string) => t(`apiGateway.docs.${key}`, undefined, language)
  const paths: Record<string, Record<string, object>> = {}
  const add = (route: GatewayRoute, security: object[]) => {
    paths[route.path] ??= {}
    paths[route.path]![route.method] = {
      tags: [TAGS[route.tag]],
      summary: route.summary,
      description: text(`operations.${route.slot}`),
      operationId: route.slot,
      parameters: describeParameters(route),
      ...(route.body && { requestBody: describeBody(route.body, route.example) }),
      responses: { 200: { description: 'OK' } },
      security,
    }
  }
  for (const route of guardedRoutes) add(route, [{ key: [] }])
  for (const route of openRoutes) add(route, [])
  return {
    openapi: '3.0.3',
    info: { title: 'Vorelith API', version: '1.0.0', description: text('description') },
    tags: Object.entries(TAGS).map(([tag, name]) => ({ name, description: text(`tags.${tag}`) })),
    servers: [{ url: serverUrl }],
    paths,
    components: { securitySchemes: { key: { type: 'apiKey', in: 'header', name: 'x-api-key' } } },
  }
}

function describeParameters({ path, query }: GatewayRoute): object[] {
  const inPath = [...path.matchAll(/{(\w+)}/g)].map(([, name]) => ({
    name,
    in: 'path',
    required: true,
    schema: { type: 'string' },
  }))
  const { properties = {} } = query ? toJsonSchema(query) : {}
  return [...inPath, ...Object.entries(properties).map(([name, schema]) => ({ name, in: 'query', schema }))]
}

const describeBody = (body: z.ZodType, example?: object) => ({
  required: true,
  content: { 'application/json': { schema: { ...toJsonSchema(body), example } } },
})

const toJsonSchema = (schema: z.ZodType) =>
  z.toJSONSchema(schema, { target: 'openapi-3.0', io: 'input', unrepresentable: 'any' })

// ---- the page -----------------------------------------------------------------------------------------------

const renderDocsPage = (language: AppLanguage): string => `<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Vorelith API</title>
<style>
  body { margin: 0 }
  select { font: inherit; margin: 12px 16px 4px; padding: 4px 8px; border-radius: 6px }
</style>
<script type="module" src="${DOCS_PATH}/viewer.js"></script>
</head>
<body>
<rapi-doc spec-url="${DOCS_PATH}/json?lang=${language}" render-style="focused" load-fonts="false"
  show-header="false" allow-authentication="true" allow-server-selection="false" allow-spec-url-load="false"
  allow-spec-file-load="false" schema-description-expanded="true" persist-auth="false" primary-color="#3b82f6">
${languageSwitcherHtml(language)}
</rapi-doc>
<script>
  const isDark = matchMedia('(prefers-color-scheme: dark)')
  const paint = () => document.querySelector('rapi-doc').setAttribute('theme', isDark.matches ? 'dark' : 'light')
  isDark.addEventListener('change', paint)
  paint()
  document.getElementById('language').addEventListener('change', ({ target }) => {
    location.href = '${DOCS_PATH}?lang=' + target.value
  })
</script>
</body>
</html>`

function languageSwitcherHtml(current: AppLanguage): string {
  const label = t('apiGateway.docs.language_switcher_label', undefined, current)
  const options = appLanguageOptions.map(
    ({ value, label: name }) =>
      `<option value="${value}"${value === current ? ' selected' : ''}>${name}</option>`,
  )
  return `<select slot="nav-logo" id="language" aria-label="${label}">${options.join('')}</select>`
}
