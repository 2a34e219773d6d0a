import { AsyncInitializer } from '@renderer/services/AsyncInitializer'

const highlighter = new AsyncInitializer(async () => {
  const [{ createHighlighterCore }, { createJavaScriptRegexEngine }, json, light, dark] = await Promise.all([
    import('shiki/core'),
    import('shiki/engine/javascript'),
    import('shiki/langs/json.mjs'),
    import('shiki/themes/github-light.mjs'),
    import('shiki/themes/github-dark.mjs'),
  ])
  return createHighlighterCore({
    langs: [json.default],
    themes: [light.default, dark.default],
    engine: createJavaScriptRegexEngine(),
  })
})

/** Markup that follows the theme of the page. Everything in the text is escaped. */
export async function highlightJson(text: string): Promise<string> {
  const themes = { light: 'github-light', dark: 'github-dark' }
  return (await highlighter.get()).codeToHtml(text, { lang: 'json', themes, defaultColor: 'light-dark()' })
}
