export interface VertexServiceAccount {
  privateKey: string
  clientEmail: string
  projectId?: string
}

/** The file that Google's console gives for a service account; nothing when the text is none. */
export function parseVertexAIServiceAccountJson(text: string): VertexServiceAccount | undefined {
  const json = text.trim().replace(/^\uFEFF/, '')
  if (!json.startsWith('{')) return undefined
  try {
    const { private_key, client_email, project_id } = JSON.parse(json) as Record<string, unknown>
    if (typeof private_key !== 'string' || typeof client_email !== 'string') return undefined
    if (!private_key || !client_email) return undefined
    return {
      privateKey: private_key,
      clientEmail: client_email,
      ...(typeof project_id === 'string' && project_id && { projectId: project_id }),
    }
  } catch {
    return undefined // It may still be coming.
  }
}
