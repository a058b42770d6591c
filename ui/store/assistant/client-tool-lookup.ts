import type { ClientTool } from '@/model/assistant/client-tool.ts'
import type { ClientToolContext } from './client-tool-context.ts'

type FindClientTool = (name: string) => Promise<ClientTool<ClientToolContext> | null>
let find: FindClientTool = () => Promise.resolve(null)

/**
 * Sets the function that finds the tools for agents. The application shell passes it, because the store doesn't import commands.
 */
export function provideClientTools(lookup: FindClientTool): void {
  find = lookup
}
export const findClientTool: FindClientTool = name => find(name)
