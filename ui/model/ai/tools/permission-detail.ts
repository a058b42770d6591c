/*
 * Works out what a request for permission is about. `permissionDetailOf` tries the application's
 * own tools first, then commands, changed files and URLs, and falls back to the request's text or
 * raw arguments. `permissionTitle` uses the same classification for commands and file changes, and
 * `permissionSubject` shortens a detail to one string. Null or undefined means that nothing to
 * show was found.
 */
import type { FileDiff, PendingPermission } from '@shared/ai/session-records.ts'
import { fileChangeDisplayPath } from '../transcript/file-changes.ts'
import { appToolLabels } from './app-tool-labels.ts'
import { classifyToolCall, recognizeAppTool } from './tool-classification.ts'
import { toolServerAndName } from './tool-kinds.ts'
import { appToolRefs, argumentsBesideRefs, type ToolRef } from './tool-refs.ts'
import { type Fields, isRecord, parseMaybeJson, toolCallArguments } from '../tool-values.ts'

export type PermissionDetail =
  | { kind: 'command'; command: string; cwd: string | null; description: string | null }
  | { kind: 'files'; files: { path: string; diff: FileDiff | null }[] }
  | { kind: 'url'; url: string }
  | { kind: 'tool'; server: string | null; name: string; args: string | null }
  | { kind: 'app'; title: string; refs: ToolRef[]; text: string | null; args: string | null }
  | {
      kind: 'thread'
      threadId: string
      optionTitle: string | null
      target: PendingPermission | null
      args: string | null
    }
  | { kind: 'text'; text: string }

/**
 * Returns the first string that isn't blank, untrimmed; the order of the names is their priority.
 */
const firstText = (fields: Fields, ...names: string[]): string | null =>
  (names.map(name => fields[name]).find(value => typeof value === 'string' && value.trim()) as
    | string
    | undefined) ?? null
const plainPath = (path: string) => path.replace(/\/+$/, '')
function formatArguments(fields: Fields): string | null {
  return Object.keys(fields).length ? JSON.stringify(fields, null, 2) : null
}

const SHELLS = /(?:^|\/)(?:sh|bash|zsh|fish|dash)$/

/** The script of a command line such as `bash -lc 'npm test'`; null for other command lines. */
function wrappedScript(words: readonly string[]): string | null {
  const [first = '', ...others] = words
  // A leading `env` is skipped: `/usr/bin/env bash -lc 'npm test'` is read as if it began with
  // bash.
  const [shell = '', ...rest] = /(?:^|\/)env$/.test(first) ? others : words
  const [flag, script] = rest.slice(-2)
  if (!SHELLS.test(shell) || rest.length < 2 || !['-c', '-lc'].includes(flag!)) return null
  // Other options could change how the script runs, so `bash -x -c ls` isn't reduced to its
  // script.
  return rest.slice(0, -2).every(option => option === '-l' || option === '--login') ? script! : null
}
/**
 * Words with other characters, and empty ones, get single quotes so that the limits between words
 * stay visible: the words echo and it's become echo 'it'\''s'.
 */
const quoted = (word: string) =>
  /^[\w@%+=:,./~-]+$/.test(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`

/**
 * A string is kept as written, while an array must consist of strings. ['bash', '-lc', 'npm test']
 * gives npm test, and ['ls', 'my dir'] gives ls 'my dir'.
 */
export function commandTextOf(argument: unknown): string | null {
  if (typeof argument === 'string') return argument.trim() ? argument : null
  const words = Array.isArray(argument) ? (argument as unknown[]) : []
  if (!words.length || !words.every(word => typeof word === 'string')) return null
  return wrappedScript(words) ?? words.map(quoted).join(' ')
}

/**
 * Titles that name a tool rather than a command. The empty string is among them so that a blank
 * title is passed over too.
 */
const NO_COMMANDS = ['', 'bash', 'terminal', 'shell', 'run command', 'execute', 'exec']

function commandDetail(permission: PendingPermission, args: Fields, cwd: string): PermissionDetail | null {
  const { toolContent } = permission
  const title = permission.toolTitle.trim().replace(/^`(.*)`$/s, '$1')
  const titleCommand = NO_COMMANDS.includes(title.toLowerCase()) ? null : title
  // The arguments come first, then the title, and the content is the last resort.
  const command = commandTextOf(args.command) ?? commandTextOf(args.cmd) ?? titleCommand ?? toolContent
  if (!command) return null
  const folder = firstText(args, 'cwd', 'workdir', 'working_directory')
  const content = toolContent?.trim()
  // The folder is given only where it differs from `cwd`, and the content serves as description
  // only where it doesn't repeat the command.
  return {
    kind: 'command',
    command,
    cwd: folder && plainPath(folder) !== plainPath(cwd) ? folder : null,
    description:
      firstText(args, 'description', 'reason', 'justification') ??
      (content && content !== command.trim() ? content : null),
  }
}
function filesDetail({ detail }: PendingPermission, args: Fields): PermissionDetail | null {
  const files = (detail?.diffs ?? []).map(diff => ({ path: diff.path, diff: diff as FileDiff | null }))
  const named = [
    ...(detail?.locations ?? []).map(({ path }) => path),
    firstText(args, 'file_path', 'notebook_path', 'path'),
  ]
  // Diffs went in first, so a path that also occurs as a location or argument keeps its diff and
  // isn't listed twice.
  for (const path of named)
    if (path && !files.some(file => file.path === path)) files.push({ path, diff: null })
  return files.length ? { kind: 'files', files } : null
}

interface Recognized {
  kind: string
  server: string | null
  name: string
}
function classify({ toolTitle, toolKind, detail }: PendingPermission): Recognized {
  const isMcp = /^mcp(__|\.)/.test(toolTitle)
  // For MCP tools the arguments are held back, so the title and the kind alone decide.
  const input = isMcp ? '' : (detail?.rawInput ?? '')
  const kind = toolKind.toLowerCase()
  const { kind: found } = classifyToolCall({ name: toolTitle, kind, input, output: null })
  const { server, tool } = toolServerAndName(toolTitle, input)
  return { kind: found, server, name: tool }
}

export function permissionTitle(permission: PendingPermission): string {
  const { kind } = classify(permission)
  if (kind === 'execute') return 'Run a command'
  if (['edit', 'delete', 'move'].includes(kind)) return 'Edit a file'
  return permission.toolDisplayTitle ?? permission.toolTitle
}

export function permissionDetailOf(permission: PendingPermission, cwd: string): PermissionDetail | null {
  const { detail, toolContent, toolTitle } = permission
  const rawInput = detail?.rawInput ?? ''
  const args = toolCallArguments(rawInput)
  const content = toolContent?.trim() || null
  const appTool = recognizeAppTool(toolTitle, rawInput)
  // An application tool without a usable thread id or references goes on to the general cases
  // below.
  if (appTool) {
    const threadId = firstText(args, 'threadId')
    const isAnswer = appTool.name.includes('thread')
    if (isAnswer && threadId) {
      // Thread and option have fields of their own in the detail, so `args` holds what remains.
      // The request id is left out altogether.
      const { threadId: _, optionId, requestId: __, ...rest } = args
      const target = (detail as { targetPermission?: PendingPermission } | null)?.targetPermission ?? null
      const named = target?.options.find(({ id }) => id === optionId)?.title
      return {
        kind: 'thread',
        threadId,
        optionTitle: named ?? (typeof optionId === 'string' ? optionId : null),
        target,
        args: formatArguments(rest),
      }
    }
    const refs = appToolRefs(appTool.name, args)
    if (refs.length)
      return {
        kind: 'app',
        title: appToolLabels[appTool.name] ?? appTool.name,
        refs,
        text: content,
        args: formatArguments(argumentsBesideRefs(args, refs)),
      }
  }
  const { kind, name, server } = classify(permission)
  // Returned even when null, so a command request doesn't reach the cases below.
  if (kind === 'execute') return commandDetail(permission, args, cwd)
  const files = ['edit', 'delete', 'move'].includes(kind) ? filesDetail(permission, args) : null
  if (files) return files
  const url = kind === 'fetch' ? firstText(args, 'url') : null
  if (url) return { kind: 'url', url }
  if (content) return { kind: 'text', text: content }
  // `toolCallArguments` turns arrays and plain text into {}, so the input is parsed again to tell
  // them apart: an array still yields the tool's name, plain text yields null.
  const input = parseMaybeJson(rawInput)
  if (!isRecord(input) && !Array.isArray(input)) return null
  return { kind: 'tool', server, name, args: Array.isArray(input) ? null : formatArguments(args) }
}

export function permissionSubject(permission: PendingPermission, cwd: string): string | undefined {
  const detail = permissionDetailOf(permission, cwd)
  switch (detail?.kind) {
    case 'command':
      return detail.command
    case 'files': {
      const [first, ...others] = detail.files.map(({ path }) => fileChangeDisplayPath(path, cwd))
      return others.length ? `${first} and ${others.length} more` : first
    }
    case 'url':
      return detail.url
    case 'tool':
      return detail.args ?? detail.name
    case 'app':
      return detail.title
    case 'thread':
      // Describes the request being answered, not the answer.
      return detail.target ? permissionSubject(detail.target, '') : undefined
    default:
      return detail?.text
  }
}
