import { provideClientTools } from '@/store/assistant/client-tool-lookup.ts'

/** The assistant's tools come with its first call. */
export function installClientTools(): void {
  provideClientTools(async name => {
    const { findClientTool } = await import('@/commands/client-tools/index.ts')
    return findClientTool(name)
  })
}
