import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { KnownError } from '@shared/errors.ts'
import { homeFolderIn } from '@system/places.ts'
import { findRepositoryFolder } from '../git/branch-of-folder.ts'
import { askAboutServers, findCheckout, listTrustedServers } from '../git/trust.ts'
import { writeWholeFile } from '../write-whole-file.ts'
import { listServers, readClaudeFile } from './mcp/listed-servers.ts'

/** Settings of Claude Code that keep the person's answers about the MCP servers in a project's files. */
interface Answers {
  enableAllProjectMcpServers?: boolean
  enabledMcpjsonServers?: string[]
  disabledMcpjsonServers?: string[]
}

/** Adds the person's answer to the file in which Claude Code keeps those that it gets in a terminal. */
function keepAnswer(file: string, servers: readonly string[], isAllowed: boolean): void {
  let before: Answers = {}
  try {
    if (existsSync(file)) before = JSON.parse(readFileSync(file, 'utf8')) as Answers
  } catch {
    throw new KnownError(`Your answer can't be kept, because ${file} is damaged. Repair it, and try again.`)
  }
  const name = isAllowed ? 'enabledMcpjsonServers' : 'disabledMcpjsonServers'
  const after = { ...before, [name]: [...(before[name] ?? []), ...servers] }
  mkdirSync(dirname(file), { recursive: true })
  writeWholeFile(file, `${JSON.stringify(after, null, 2)}\n`)
}

/**
 * Asks about MCP servers that a project's files have brought since the person trusted them, or answered last. Claude Code asks about
 * them only in a terminal, and would start them here unasked. Its own record keeps the answers, so that they count in both places.
 */
export async function askAboutNewServers(cwd: string, env: NodeJS.ProcessEnv): Promise<void> {
  const servers = listServers(cwd)
  if (!servers.length) return
  const link = findCheckout(cwd)?.link
  const root = link ? dirname(link) : cwd
  const repository = link ? findRepositoryFolder(cwd) : ''
  // All worktrees share the answers of the main checkout.
  const main = basename(repository) === '.git' ? dirname(repository) : root
  const record = join(main, '.claude', 'settings.local.json')
  const findNew = () => {
    const own = join(env.CLAUDE_CONFIG_DIR || join(homeFolderIn(env), '.claude'), 'settings.json')
    const answers = [own, join(root, '.claude', 'settings.json'), record].map(file =>
      readClaudeFile<Answers>(file),
    )
    if (answers.some(({ enableAllProjectMcpServers }) => enableAllProjectMcpServers)) return []
    const answered = answers.flatMap(one => [
      ...(one.enabledMcpjsonServers ?? []),
      ...(one.disabledMcpjsonServers ?? []),
    ])
    const known = [...answered, ...listTrustedServers(cwd)]
    return [...new Set(servers)].filter(name => !known.includes(name))
  }
  const asked = findNew()
  if (!asked.length) return
  const isAllowed = await askAboutServers(cwd, asked)
  // Another agent may have waited for the same answer, or the person has given it in a terminal.
  const open = findNew().filter(name => asked.includes(name))
  if (open.length) keepAnswer(record, open, isAllowed)
}
