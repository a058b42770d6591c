/*
 * Lets an agent reach the person by a suggested next step, a notification or an emoji on their
 * message. Each tool looks up the calling thread, reduces the agent's loose input to clean values
 * and then changes the thread's view or hands the thread to the notifier. Two of the tools depend
 * on settings, which are read anew whenever it is asked if the tool is offered. Bad input for a
 * notification or a reaction throws, whereas unusable buttons of a suggestion are just left out.
 */
import { randomUUID } from 'node:crypto'
import type { AiNextStep } from '@shared/ai/thread-work.ts'
import { parseAppLink } from '@shared/app-links.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { MAX_LENGTH, notifyFromThread } from '../notify-from-thread.ts'
import { react } from '../reactions.ts'
import { threadTitle } from '../read-view.ts'
import type { Threads } from '../threads.ts'
import type { AgentTool } from './tool-server.ts'

const TEXT = { type: 'string' }
const MAX_ACTIONS = 4
const URGENCIES = ['low', 'normal', 'high'] as const
const WORKTREE_ACTIONS = ['mergeWorktree', 'openPullRequest'] as const

/**
 * Anything but a string becomes empty text, so callers can test for "missing", "blank" and "wrong
 * type" in one go.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value.trim().slice(0, MAX_LENGTH) : '')

/**
 * Returns a list of one button or none, so that flatMap drops the unusable ones. A label "Ship"
 * with the action "deploy" gives none; with "openPullRequest" or without an action, it gives one.
 */
function readAction(value: unknown): NonNullable<AiNextStep['actions']> {
  // Null would throw when destructured, so it is replaced by an empty object, which then fails for
  // lack of a label.
  const { action, label, message } = (value ?? {}) as Record<string, unknown>
  const known = WORKTREE_ACTIONS.find(name => name === action)
  // If the agent names an unknown action, no button is shown, because it would do something else than the agent meant.
  if (!textOf(label) || (textOf(action) && !known)) return []
  return [
    {
      label: textOf(label),
      ...(textOf(message) && { message: textOf(message) }),
      ...(known && { action: known }),
    },
  ]
}

/** Creates the tools with which an agent reaches the person other than by its answer, such as notifications. */
export function createPersonTools(threads: Threads, settings: () => Partial<AppSettings>): AgentTool[] {
  return [
    {
      name: 'suggest_next_step',
      description:
        'Shows the person one question after your answer, with buttons to answer it. Use it at the end of a turn when it is clear what could come next.',
      properties: {
        recap: { ...TEXT, description: 'What was done, in a few words.' },
        ask: { ...TEXT, description: 'The question.' },
        blocked: { type: 'boolean', description: "True when you can't go on without an answer." },
        actions: {
          type: 'array',
          maxItems: MAX_ACTIONS,
          description:
            'The answers, the likeliest first. "message" is what you are sent; "action" is only for work in a worktree.',
          items: {
            type: 'object',
            properties: { label: TEXT, message: TEXT, action: { enum: WORKTREE_ACTIONS } },
            required: ['label'],
          },
        },
      },
      required: ['ask'],
      // Only an explicit false turns this off; a setting that is missing counts as on.
      isOffered: () => settings().aiNextStepSuggestions !== false,
      run(callerId, { actions, ask, blocked, recap }) {
        const { record } = threads.get(callerId)
        // The input is cut to four entries before they are read. Of five entries with a bad first
        // one, three buttons remain, and the fifth isn't moved up.
        const step: AiNextStep = {
          id: randomUUID(),
          blocked: blocked === true,
          ask: textOf(ask),
          ...(textOf(recap) && { recap: textOf(recap) }),
          actions: (Array.isArray(actions) ? actions : []).slice(0, MAX_ACTIONS).flatMap(readAction),
        }
        // A thread holds one step at a time, so this replaces an earlier suggestion.
        record.change(view => (view.nextStep = step))
        return { shown: true }
      },
    },
    {
      name: 'notify_user',
      description:
        'Tells the person something at once, also while they look at something else. Use it rarely.',
      properties: {
        title: { ...TEXT, description: 'What happened, in a few words.' },
        body: { ...TEXT, description: 'More of it, in a sentence.' },
        urgency: { enum: URGENCIES },
        link: {
          ...TEXT,
          description: 'What the person shall see, as an orvo:// address; your thread without one.',
        },
      },
      required: ['title'],
      isOffered: () => settings().aiAgentNotifications !== false,
      run(callerId, { body, link, title, urgency }) {
        const thread = threads.get(callerId)
        if (!textOf(title)) throw new Error('Give a title.')
        // A bad link is refused before anything is sent, so the agent can correct it without
        // notifying the person twice.
        if (textOf(link) && !parseAppLink(textOf(link))) throw new Error(`"${textOf(link)}" leads nowhere.`)
        // An unknown urgency falls back to normal instead of failing.
        notifyFromThread(thread, {
          title: textOf(title),
          body: textOf(body),
          urgency: URGENCIES.find(name => name === urgency) ?? 'normal',
          link: textOf(link),
        })
        return { notified: true }
      },
    },
    {
      name: 'react_to_message',
      description: "Adds an emoji to the person's last message, or takes it back.",
      properties: { emoji: TEXT, remove: { type: 'boolean' } },
      required: ['emoji'],
      run(callerId, { emoji, remove }) {
        const { record } = threads.get(callerId)
        const sign = textOf(emoji)
        // One emoji can consist of several code points, such as a thumb and its skin tone, so up
        // to 15 more may follow the first. Spaces and leading letters are refused.
        if (!/^\p{Extended_Pictographic}\S{0,15}$/u.test(sign)) throw new Error('Give one emoji.')
        // Turns with the role "user" can have other authors than the person, and these are
        // skipped. A turn without an author counts as the person's.
        const turn = record.view.turns.findLast(
          ({ author, role }) => role === 'user' && (author?.kind ?? 'user') === 'user',
        )
        if (!turn) throw new Error('The person has written nothing here.')
        const name = record.view.agent?.name ?? threadTitle(record.view, record.details)
        record.change(view => {
          view.messageReactions = react(view.messageReactions, turn.id, sign, remove !== true, {
            kind: 'agent',
            name,
          })
        })
        // False here means that the reaction was taken back, not that the call failed.
        return { reacted: remove !== true }
      },
    },
  ]
}
