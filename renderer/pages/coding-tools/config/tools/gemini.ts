import { CodeCli, isApiGatewayProviderId } from '@shared/data/preference'

import { readPath } from '../settings'
import { asText, change, type CliConfigAdapter, sameForm } from './adapter'

const geminiOptions = sameForm(CodeCli.GEMINI_CLI, 'gemini-settings')

export const gemini: CliConfigAdapter = {
  ...geminiOptions,
  managed: () => ({
    'gemini-env': [
      ['GEMINI_API_KEY'],
      ['GOOGLE_GEMINI_BASE_URL'],
      ['GOOGLE_GENAI_API_VERSION'],
      // Overrules the model of the settings.
      ['GEMINI_MODEL'],
    ],
    'gemini-settings': [...geminiOptions.paths, ['model', 'name'], ['security', 'auth', 'selectedType']],
  }),
  connect: (files, { provider, endpoint, apiKey, model }) =>
    change(
      change(
        files,
        'gemini-env',
        [['GEMINI_API_KEY'], apiKey || undefined],
        [['GOOGLE_GEMINI_BASE_URL'], endpoint.baseUrl || undefined],
        [['GOOGLE_GENAI_API_VERSION'], isApiGatewayProviderId(provider.id) ? 'v1beta' : undefined],
      ),
      'gemini-settings',
      [['model', 'name'], model],
      [['security', 'auth', 'selectedType'], 'gemini-api-key'],
    ),
  readConnection: ({ 'gemini-env': env = {}, 'gemini-settings': settings = {} }) => ({
    baseUrl: asText(env.GOOGLE_GEMINI_BASE_URL),
    apiKey: asText(env.GEMINI_API_KEY),
    model: asText(readPath(settings, ['model', 'name'])),
  }),
}
