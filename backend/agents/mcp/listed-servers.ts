import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** Reads a file as Claude Code does, which passes over one that is missing or broken. */
export function readClaudeFile<Content extends object>(file: string): Partial<Content> {
  try {
    return (JSON.parse(readFileSync(file, 'utf8')) as Content | null) ?? {}
  } catch {
    return {}
  }
}
/** Lists the MCP servers in a project's files. Claude Code looks for them in the folder and in all above it. */
export function listServers(folder: string): string[] {
  const above = dirname(folder)
  const { mcpServers } = readClaudeFile<{ mcpServers: object }>(join(folder, '.mcp.json'))
  return [...Object.keys(mcpServers ?? {}), ...(above === folder ? [] : listServers(above))]
}
