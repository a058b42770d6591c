import { provideClientTools } from '@/store/assistant/client-tool-lookup.ts'

/** Loads the assistant's tools when the first one is called. */
export function installClientTools(): void {
  provideClientTools(async name => {
    const { findClientTool } = await import('@/commands/client-tools/index.ts')
    return findClientTool(name)
  })
}
