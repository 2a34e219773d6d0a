import { ipcApi } from '@renderer/services/ipcApi'

/** The drawing as SVG, by a server that the user has chosen. */
export async function drawPlantUml(server: string, source: string): Promise<string> {
  const answer = await ipcApi.request('diagram.draw_plantuml', { server, source })
  if (answer.status !== 200) throw new Error(explain(answer))
  return answer.svg
}

function explain({ status, statusText }: { status: number; statusText: string }): string {
  if (status === 400) {
    return 'Diagram rendering failed (400): This is likely due to a syntax error in the diagram. Please check your code.'
  }
  if (status >= 500) {
    return `Diagram rendering failed (${status}): The PlantUML server is temporarily unavailable. Please try again later.`
  }
  return `Diagram rendering failed, server returned: ${status} ${statusText}`
}
