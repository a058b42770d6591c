/*
 * Hands over a lookup that loads the client tools when it is called.
 */
import { provideClientTools } from '@/store/assistant/client-tool-lookup.ts'

export function installClientTools(): void {
  provideClientTools(async name => {
    const { findClientTool } = await import('@/commands/client-tools/index.ts')
    return findClientTool(name)
  })
}
