import { z } from 'zod'

import type { WebSearchProviderId } from '@shared/data/preference'
import { cutAtWord } from '@shared/utils/cutAtWord'

import { askService } from './askService'
import { searchExaMcp } from './exaMcp'
import { fetchLocally } from './fetchLocally'
import type { Lookup } from './types'

/** How each service is asked, and what it answers. */

const text = z.string().optional()
const bearer = (key: string) => ({ Authorization: `Bearer ${key}` })
const trim = (...candidates: (string | null | undefined)[]) =>
  candidates.map((candidate) => candidate?.trim()).find(Boolean) ?? ''

/** What it refuses to read. */
const MAX_TAVILY_QUERY = 400

const searchTavily: Lookup = async (call) => {
  const { results } = await askService(call, {
    path: '/search',
    headers: bearer(call.takeKey()),
    body: { query: cutAtWord(call.input, MAX_TAVILY_QUERY), max_results: call.config.maxResults },
    schema: z.object({ results: z.array(z.object({ title: text, content: text, url: text })).default([]) }),
    failure: 'Tavily search failed',
  })
  return results
    .slice(0, call.config.maxResults)
    .map(({ title, content, url = '' }) => ({ title: trim(title), content: trim(content), url }))
}

const searchExa: Lookup = async (call) => {
  const result = z.object({ title: z.string().nullish(), text, url: text })
  const { results } = await askService(call, {
    path: '/search',
    headers: { 'x-api-key': call.takeKey() },
    body: { query: call.input, numResults: call.config.maxResults, contents: { text: true } },
    schema: z.object({ results: z.array(result).default([]) }),
    failure: 'Exa search failed',
  })
  return results
    .slice(0, call.config.maxResults)
    .map((found) => ({ title: trim(found.title), content: trim(found.text), url: found.url ?? '' }))
}

const searchZhipu: Lookup = async (call) => {
  const result = z.object({ title: text, content: text, link: text })
  const { search_result: results } = await askService(call, {
    path: '',
    headers: bearer(call.takeKey()),
    body: { search_query: call.input, search_engine: 'search_std', search_intent: false },
    schema: z.object({ search_result: z.array(result).default([]) }),
    failure: 'Zhipu search failed',
  })
  return results
    .slice(0, call.config.maxResults)
    .map(({ title, content, link = '' }) => ({ title: trim(title), content: trim(content), url: link }))
}

const searchBocha: Lookup = async (call) => {
  const page = z.object({
    name: z.string(),
    summary: z.string().nullish(),
    snippet: z.string().nullish(),
    url: z.string(),
  })
  const failure = 'Bocha search failed'
  const { code, msg, data } = await askService(call, {
    path: '/v1/web-search',
    headers: bearer(call.takeKey()),
    body: {
      query: call.input,
      count: call.config.maxResults,
      exclude: call.config.excludeDomains.join(','),
      summary: true,
    },
    schema: z.object({
      code: z.number(),
      msg: z.string().nullish(),
      data: z.object({ webPages: z.object({ value: z.array(page) }) }).nullish(),
    }),
    failure,
  })
  if (code !== 200) throw new Error(`${failure}: ${msg ?? null}`)
  return (data?.webPages.value ?? []).map(({ name, summary, snippet, url }) => ({
    title: name,
    content: trim(summary, snippet),
    url,
  }))
}

const searchQuerit: Lookup = async (call) => {
  const { excludeDomains, maxResults } = call.config
  const result = z.object({ title: z.string(), snippet: text, url: z.string() })
  const failure = 'Querit search failed'
  const answer = await askService(call, {
    path: '/v1/search',
    headers: bearer(call.takeKey()),
    body: {
      query: call.input,
      count: maxResults,
      ...(excludeDomains.length > 0 && { filters: { sites: { exclude: excludeDomains } } }),
    },
    schema: z.object({
      error_code: z.number(),
      error_msg: text,
      results: z.object({ result: z.array(result).default([]) }).nullish(),
    }),
    failure,
  })
  if (answer.error_code !== 200) throw new Error(`${failure}: ${answer.error_msg}`)
  return (answer.results?.result ?? []).map(({ title, snippet = '', url }) => ({
    title,
    content: snippet,
    url,
  }))
}

const searchFirecrawl: Lookup = async (call) => {
  const page = z.object({ title: text, markdown: text, description: text, url: text })
  const key = call.takeKey(false)
  const failure = 'Firecrawl search failed'
  const { success, error, data } = await askService(call, {
    path: '/v2/search',
    headers: key ? bearer(key) : undefined,
    body: {
      query: call.input,
      limit: call.config.maxResults,
      scrapeOptions: { formats: ['markdown'] },
    },
    schema: z.object({
      success: z.boolean().optional(),
      error: text,
      data: z.object({ web: z.array(page).default([]) }).optional(),
    }),
    failure,
  })
  if (success === false) throw new Error(`${failure}: ${error ?? 'unknown error'}`)
  return (data?.web ?? [])
    .slice(0, call.config.maxResults)
    .map(({ title, markdown, description, url = '' }) => ({
      title: trim(title),
      content: trim(markdown, description),
      url,
    }))
}

const jinaPage = z.object({ title: text, content: text, text, description: text, url: text })

const searchJina: Lookup = async (call) => {
  const pages = z.array(jinaPage).nullish()
  const { data, results } = await askService(call, {
    path: '/',
    headers: { Accept: 'application/json', ...bearer(call.takeKey()) },
    body: { q: call.input, num: call.config.maxResults },
    schema: z.object({ data: pages, results: pages }),
    failure: 'Jina search failed',
  })
  return (data ?? results ?? [])
    .slice(0, call.config.maxResults)
    .map(({ title, content, description, url = '' }) => ({
      title: trim(title),
      content: trim(content, description),
      url,
    }))
}

const readWithJina: Lookup = async (call) => {
  const key = call.takeKey(false)
  const answer = await askService(call, {
    path: '/',
    headers: { Accept: 'application/json', ...(key && bearer(key)) },
    body: { url: call.input },
    schema: jinaPage.extend({ data: jinaPage.nullish() }),
    failure: 'Jina read failed',
    operation: 'read',
  })
  const page = answer.data ?? answer
  const url = page.url || call.input
  return [{ title: trim(page.title) || url, content: trim(page.content, page.text), url }]
}

/** The user's own server; its JSON format must be switched on there. */
const searchSearxng: Lookup = async (call) => {
  const { engines, basicAuthUsername: name, basicAuthPassword: password } = call.provider
  const words = new URLSearchParams({ q: call.input, format: 'json' })
  if (engines.some(Boolean)) words.set('engines', engines.filter(Boolean).join(','))
  const login = Buffer.from(`${name}:${password}`).toString('base64')
  const { results } = await askService(call, {
    path: `/search?${words}`,
    headers: { Accept: 'application/json', ...(name && { Authorization: `Basic ${login}` }) },
    schema: z.object({
      results: z
        .array(z.object({ title: z.string().nullish(), content: z.string().nullish(), url: text }))
        .default([]),
    }),
    failure: 'SearXNG search failed',
  })
  return results
    .slice(0, call.config.maxResults)
    .map(({ title, content, url = '' }) => ({ title: trim(title), content: trim(content), url }))
}

export const searchServices: Record<WebSearchProviderId, { searchKeywords?: Lookup; fetchUrls?: Lookup }> = {
  tavily: { searchKeywords: searchTavily },
  exa: { searchKeywords: searchExa },
  'exa-mcp': { searchKeywords: searchExaMcp },
  zhipu: { searchKeywords: searchZhipu },
  bocha: { searchKeywords: searchBocha },
  querit: { searchKeywords: searchQuerit },
  firecrawl: { searchKeywords: searchFirecrawl },
  jina: { searchKeywords: searchJina, fetchUrls: readWithJina },
  searxng: { searchKeywords: searchSearxng },
  fetch: { fetchUrls: fetchLocally },
}
