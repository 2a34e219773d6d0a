import type { LanguageModelV4 } from '@ai-sdk/provider'

type CreateModel = (modelId: string) => LanguageModelV4

/** For models that look for their options under another name than the one under which callers give them. */
export async function readOptionsAs(given: string, read: string, create: CreateModel): Promise<CreateModel> {
  if (given === read) return create
  const { wrapLanguageModel } = await import('ai')
  return (modelId) =>
    wrapLanguageModel({
      model: create(modelId),
      middleware: {
        specificationVersion: 'v4',
        transformParams: async ({ params }) => {
          const { [given]: options, ...others } = params.providerOptions ?? {}
          return options ? { ...params, providerOptions: { ...others, [read]: options } } : params
        },
      },
    })
}
