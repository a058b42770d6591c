/*
 * Works out what a context menu in the transcript offers. An element is first reduced to a target
 * made of a kind and IDs, and the target is then looked up in the current messages to build groups
 * of menu entries. The entries carry their actions as plain data, and nothing here carries them
 * out. If the target can't be found any more, the result is an empty menu instead of an error.
 */
import type { ChangedFile } from '@shared/ai/session-records.ts'
import {
  lastCopyableAssistantMessage,
  lastRevertableChangeMessage,
} from '@/model/ai/transcript/message-pickers.ts'
import { toolPartPresentation } from '@/model/ai/transcript/activity-steps.ts'
import { fileChangeDisplayPath } from '@/model/ai/transcript/file-changes.ts'
import { resolveAgainstCwd } from '@/model/ai/transcript/reply-paths.ts'
import { findingAsText } from '@/model/ai/tools/tool-findings.ts'
import { formatToolValue } from '@/model/ai/tool-values.ts'
import type { ToolPart, UiMessage } from '@/model/ai/ui-message.ts'
import type { MenuEntry, MenuGroups } from '@/model/app/menu-entry.ts'
import type { FileChangeExpansion } from '../Context/useFileChangeExpansion.ts'

/**
 * Targets hold IDs and not the objects themselves. `turnId` is compared with the `id` of a
 * message, while the undo action takes the `turnId` from the message's metadata.
 */
export type TranscriptContextTarget =
  | { kind: 'externalLink'; url: string }
  | { kind: 'finding'; turnId: string; toolCallId: string; index: number }
  | { kind: 'toolStep'; turnId: string; toolCallId: string }
  | { kind: 'fileChange'; turnId: string; path: string }
  | { kind: 'fileChanges' | 'message'; turnId: string }
/**
 * `copy` carries the finished text. `copyDiff` carries the changed file instead, so whoever
 * handles the action has to produce the text of the diff.
 */
export type TranscriptAction =
  | { type: 'openLink'; url: string }
  | { type: 'copy'; text: string }
  | { type: 'copyDiff'; turnId: string; change: ChangedFile; path: string }
  | { type: 'openFile'; path: string; line: number | null }
  | { type: 'expand'; turnId: string; paths: string[]; expanded: boolean }
  | { type: 'undo'; turnId: string }

type Groups = MenuGroups<TranscriptAction>

/**
 * Finds out for which part of the transcript a context menu was opened. The components mark their parts with `data-` attributes.
 */
export function resolveContextMenuTarget(element: Element): TranscriptContextTarget | null {
  // Links come first, so a link inside a step or a message gets its own menu, even outside a turn.
  // One without an address, or with just `#`, is treated like the text around it.
  const url = element.closest('[data-external-link]')?.getAttribute('href')
  if (url && url !== '#') return { kind: 'externalLink', url }
  const valueOf = (name: string, from: Element | null = element) =>
    from?.closest(`[${name}]`)?.getAttribute(name) ?? null
  const turnId = valueOf('data-turn-id')
  if (!turnId) return null
  // The search for the tool call starts at the finding and not at the clicked element, so that the
  // index is used with the call that encloses the finding. A finding without a call falls through
  // to the checks below.
  const finding = element.closest('[data-context-finding]')
  const findingCall = valueOf('data-context-tool-call', finding)
  if (finding && findingCall) {
    const index = Number(finding.getAttribute('data-context-finding'))
    return { kind: 'finding', turnId, toolCallId: findingCall, index }
  }
  // A step is checked before a file change, and the whole message comes last. A broader check
  // placed earlier would hide the more specific menus.
  const toolCallId = valueOf('data-context-tool-step')
  if (toolCallId) return { kind: 'toolStep', turnId, toolCallId }
  const path = valueOf('data-context-file-change')
  if (path) return { kind: 'fileChange', turnId, path }
  return { kind: element.closest('[data-context-file-changes]') ? 'fileChanges' : 'message', turnId }
}

const copy = (label: string, text: string, command?: string): MenuEntry<TranscriptAction> => ({
  label,
  icon: 'i-lucide-copy',
  command,
  action: { type: 'copy', text },
})

function toolStepItems(part: ToolPart, cwd: string): Groups {
  const { kind, target } = toolPartPresentation(part)
  // A failed call shows its error text, a string is taken as it is, and other values are
  // formatted. Each way ends in a string, so `trim` below can't fail on a missing output.
  const output =
    part.state === 'output-error'
      ? (part.errorText ?? '')
      : typeof part.output === 'string'
        ? part.output
        : (formatToolValue(part.output) ?? '')
  // A call can have several locations, but the menu offers the first one. Without any, the group
  // with the path is left out.
  const [location] = part.locations
  const texts = [
    ...(kind === 'execute' && target ? [copy('Copy command', target)] : []),
    ...(output.trim() ? [copy('Copy output', output)] : []),
  ]
  if (!location) return [texts]
  const { line = null, path } = location
  // Opening needs the path resolved against the working directory, with the path as given as a
  // fallback. Copying uses the shorter display form.
  const open: TranscriptAction = { type: 'openFile', path: resolveAgainstCwd(path, cwd) ?? path, line }
  return [
    texts,
    [
      copy('Copy path', fileChangeDisplayPath(path, cwd)),
      { label: 'Open file', icon: 'i-lucide-file-symlink', action: open },
    ],
  ]
}

export function transcriptContextMenuItems(
  target: TranscriptContextTarget,
  context: {
    messages: readonly UiMessage[]
    cwd: string
    expansion: FileChangeExpansion
    textOf: (message: UiMessage['metadata']) => string
  },
): Groups {
  const { cwd, expansion, messages, textOf } = context
  // Must come before the lookup of the message, as a link target has no `turnId`.
  if (target.kind === 'externalLink')
    return [
      [
        {
          label: 'Open link',
          icon: 'i-lucide-external-link',
          action: { type: 'openLink', url: target.url },
        },
        copy('Copy link', target.url),
      ],
    ]
  const { turnId } = target
  const message = messages.find(({ id }) => id === turnId)
  if (!message) return []
  const { fileChanges } = message.metadata
  const files = fileChanges?.fileList ?? []
  // Gives an empty group if the turn changed no files or has no ID to undo by. Changes that are
  // already reverted keep the entry, but disabled. The command is attached just to the last
  // revertable message, since it acts on the last turn and would be misleading on an earlier one.
  const undo = (label: string): Groups[number] =>
    fileChanges && message.metadata.turnId
      ? [
          {
            label,
            icon: 'i-lucide-undo-2',
            color: 'error',
            disabled: fileChanges.reverted,
            command: lastRevertableChangeMessage(messages) === message ? 'revertAiLastTurnFiles' : undefined,
            action: { type: 'undo', turnId: message.metadata.turnId },
          },
        ]
      : []
  const findPart = (toolCallId: string) =>
    message.parts.find(part => part.type === 'dynamic-tool' && part.toolCallId === toolCallId) as
      | ToolPart
      | undefined

  switch (target.kind) {
    case 'finding': {
      // The index comes from the page, so it may not match a finding any more. The menu is then
      // empty.
      const finding = findPart(target.toolCallId)?.findings?.[target.index]
      return finding ? [[copy('Copy finding', findingAsText(finding))]] : []
    }
    case 'toolStep': {
      const part = findPart(target.toolCallId)
      return part ? toolStepItems(part, cwd) : []
    }
    case 'fileChange': {
      const { path } = target
      const change = files.find(file => file.path === path)
      if (!change) return []
      const shown = fileChangeDisplayPath(path, cwd)
      // The action carries the state to reach, the opposite of the current one, so that the label
      // and the effect agree.
      const expanded = expansion.isExpanded(turnId, path)
      return [
        [
          {
            label: expanded ? 'Collapse diff' : 'Expand diff',
            icon: expanded ? 'i-lucide-fold-vertical' : 'i-lucide-unfold-vertical',
            action: { type: 'expand', turnId, paths: [path], expanded: !expanded },
          },
        ],
        [
          copy('Copy relative path', shown),
          {
            label: 'Copy diff',
            icon: 'i-lucide-copy',
            action: { type: 'copyDiff', turnId, change, path: shown },
          },
        ],
        undo('Undo turn changes'),
      ]
    }
    case 'fileChanges': {
      if (!files.length) return []
      const paths = files.map(({ path }) => path)
      // Number of expanded files, which decides what is disabled. With 1 of 3 open, both entries
      // work; with 0 open, "Collapse all" is disabled, and with 3 open, "Expand all" is.
      const open = paths.filter(path => expansion.isExpanded(turnId, path)).length
      const expand = (expanded: boolean): TranscriptAction => ({ type: 'expand', turnId, paths, expanded })
      const shown = paths.map(path => fileChangeDisplayPath(path, cwd)).join('\n')
      return [
        [
          {
            label: 'Expand all',
            icon: 'i-lucide-unfold-vertical',
            disabled: open === paths.length,
            action: expand(true),
          },
          {
            label: 'Collapse all',
            icon: 'i-lucide-fold-vertical',
            disabled: !open,
            action: expand(false),
          },
        ],
        [copy('Copy changed paths', shown)],
        undo('Undo turn changes'),
      ]
    }
    case 'message': {
      // Compares the objects themselves, so the picker has to return an element of `messages` and
      // not a copy.
      const isLast = lastCopyableAssistantMessage(messages) === message
      const copyText = textOf(message.metadata)
      return [
        copyText ? [copy('Copy message', copyText, isLast ? 'copyLastAiResponse' : undefined)] : [],
        undo("Undo this turn's file changes"),
      ]
    }
  }
}
