import { translateApi } from '@shared/data/api/translate'

import { implementApi } from '../api/implementApi'
import { leaveLanguage } from './leaveLanguage'
import { translateHistoryService } from './TranslateHistoryService'
import { translateLanguageService } from './TranslateLanguageService'

export const translateHandlers = implementApi(translateApi, {
  '/translate/languages': {
    GET: () => translateLanguageService.list(),
    POST: ({ body }) => translateLanguageService.create(body),
  },
  '/translate/languages/:langCode': {
    PATCH: ({ params, body }) => translateLanguageService.update(params.langCode, body),
    async DELETE({ params: { langCode } }) {
      translateLanguageService.delete(langCode)
      await leaveLanguage(langCode)
    },
  },
  '/translate/histories': {
    GET: ({ query }) => translateHistoryService.list(query),
    POST: ({ body }) => translateHistoryService.create(body),
    DELETE: () => translateHistoryService.clear(),
  },
  '/translate/histories/:id': {
    PATCH: ({ params, body }) => translateHistoryService.update(params.id, body),
    DELETE: ({ params }) => translateHistoryService.delete(params.id),
  },
})
