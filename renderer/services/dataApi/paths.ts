import type { DataApi, DataApiPath, PathWith } from '@shared/data/api'
import type { BodyOf, HttpMethod, PathParams, QueryOf, ResponseOf } from '@shared/data/api/define'

declare const template: unique symbol

/** A path with its values filled in, which still knows the template that it came from. */
type ResolvedPath<Path extends DataApiPath = DataApiPath> = string & { readonly [template]: Path }

/** What a call may name: a template such as "/topics/:topicId", or a path made from one. */
export type CallPath<Method extends HttpMethod> = PathWith<Method> | ResolvedPath<PathWith<Method>>

type TemplateOf<Path> = Path extends ResolvedPath<infer Template> ? Template : Path
type EndpointOf<Path, Method extends HttpMethod> =
  TemplateOf<Path> extends infer Template extends DataApiPath
    ? DataApi[Template][Method & keyof DataApi[Template]]
    : never

export type AnswerOf<Path, Method extends HttpMethod> = ResponseOf<EndpointOf<Path, Method>>

/** An entry that may be left out when there is nothing to say, or that must not be given at all. */
type Entry<Name extends string, Value> = [Value] extends [undefined]
  ? { [N in Name]?: undefined }
  : undefined extends Value
    ? { [N in Name]?: Value }
    : object extends Value
      ? { [N in Name]?: Value }
      : { [N in Name]: Value }

type ParamsOf<Path> = Path extends ResolvedPath<DataApiPath> ? undefined : PathParams<Path & string>

export type ParamsEntry<Path> = Entry<'params', ParamsOf<Path>>
export type QueryEntry<Path, Method extends HttpMethod> = Entry<'query', QueryOf<EndpointOf<Path, Method>>>
type BodyEntry<Path, Method extends HttpMethod> = Entry<'body', BodyOf<EndpointOf<Path, Method>>>

/** Everything that one call needs besides its path. */
export type CallOptions<Path, Method extends HttpMethod> = ParamsEntry<Path> &
  QueryEntry<Path, Method> &
  BodyEntry<Path, Method>

/** The options may be left out when none of them is needed. */
export type OptionalArgument<Options> = object extends Options ? [options?: Options] : [options: Options]

type Params = Readonly<Record<string, unknown>>

const PLACEHOLDER = /(?<=\/):([a-z][a-z\d]*)\*?/gi

/** "/topics/:topicId" with { topicId: "7" } gives "/topics/7". Values stand in the path as they are. */
export function resolveTemplate<Path extends DataApiPath>(path: Path, params?: Params): ResolvedPath<Path>
export function resolveTemplate(path: string, params?: Params): string
export function resolveTemplate(path: string, params?: Params): string {
  if (!params || !path.includes(':')) return path
  return path.replace(PLACEHOLDER, (_, name: string) => {
    const value = params[name]
    if (value === undefined || value === null) throw new Error(`Missing param "${name}" for path "${path}"`)
    return String(value as string)
  })
}
