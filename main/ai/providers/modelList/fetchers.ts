import { openRouterFetcher, ppioFetcher, vertexFetcher } from './combined'
import type { ModelListFetcher } from './request'
import {
  aiHubMixFetcher,
  anthropicFetcher,
  copilotFetcher,
  gatewayFetcher,
  geminiFetcher,
  githubFetcher,
  jinaFetcher,
  newApiFetcher,
  ollamaFetcher,
  openAICompatibleFetcher,
  openAIFetcher,
  ovmsFetcher,
  togetherFetcher,
} from './single'

/** The first that matches lists; the last takes every provider. */
export const fetchers: readonly ModelListFetcher[] = [
  aiHubMixFetcher,
  ollamaFetcher,
  geminiFetcher,
  vertexFetcher,
  githubFetcher,
  copilotFetcher,
  ovmsFetcher,
  togetherFetcher,
  newApiFetcher,
  openRouterFetcher,
  ppioFetcher,
  gatewayFetcher,
  anthropicFetcher,
  jinaFetcher,
  openAIFetcher,
  openAICompatibleFetcher,
]
