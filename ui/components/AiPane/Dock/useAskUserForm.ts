import {
  askUserOptionValue,
  filterQuestionOptions,
  isBlankAnswer,
  pendingQuestionKey,
  questionFieldType,
  questionKey,
} from '@shared/ai/questions.ts'
import type {
  AskUserOption,
  AskUserQuestion,
  PendingQuestion,
  QuestionAnswer,
  QuestionAnswers,
} from '@shared/ai/session-records.ts'
import { computed, type ComputedRef, nextTick, reactive, ref, type Ref, watch } from 'vue'
import { matchShortcutEvent } from '@/commands/shortcuts/local-shortcuts.ts'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { getNumberOfKey } from '@/settings/shortcuts/event-key.ts'
import { useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import {
  askUserErrors,
  type AskUserRow,
  listAskUserRows,
  questionAnswerKey,
  setAskUserAnswer,
} from '@/model/ai/requests/ask-user-answers.ts'
import { usePatternCheck } from './usePatternCheck.ts'
import { toggleListItem } from '@/model/app/lists.ts'
import { useLineBreakKey } from '../Composer/composer-keys.ts'
import { isEnterInAnswer, type NumberedAnswer } from './dock-keys.ts'

const FILTER_FROM = 8

export interface AskUserForm {
  count: ComputedRef<number>
  step: ComputedRef<number>
  row: ComputedRef<AskUserRow | null>
  isFirst: ComputedRef<boolean>
  isLast: ComputedRef<boolean>
  /** State of the shown question: "unanswered", "needs attention" or "answered". */
  status: ComputedRef<string>
  /** Numbers of the questions without a valid answer, beginning with 1. */
  invalidSteps: ComputedRef<number[]>
  canSubmit: ComputedRef<boolean>
  filter: Ref<string>
  showOptionFilter: ComputedRef<boolean>
  visibleOptions: ComputedRef<AskUserOption[]>
  numbered: ComputedRef<NumberedAnswer[]>
  getAnswer: (field: AskUserQuestion) => QuestionAnswer | undefined
  getError: (field: AskUserQuestion) => string | null
  shouldShowError: (field: AskUserQuestion) => boolean
  markTouched: (field: AskUserQuestion) => void
  updateAnswer: (field: AskUserQuestion, answer: QuestionAnswer) => void
  pick: (option: AskUserOption) => void
  back: () => void
  goTo: (step: number) => void
  goToRequest: (requestId: string) => void
  goToFirstInvalid: () => void
  handlePrimary: () => void
  handleKeydown: (event: KeyboardEvent) => void
}

const isCheckbox = (target: EventTarget | null) =>
  target instanceof Element && target.getAttribute('role') === 'checkbox'

/**
 * The question of each request that was shown last. The form returns to it after the person looked at another thread or
 * restarted.
 */
const places = new Map<string, string>()
const PLACE = 'velmora:question-place'
function findPlace(requestId = ''): string | undefined {
  const known = places.get(requestId)
  if (known) return known
  try {
    const [id, place] = JSON.parse(localStorage.getItem(PLACE) ?? '[]') as string[]
    return id === requestId ? place : undefined
  } catch {
    return undefined
  }
}
function keepPlace(requestIds: readonly string[], place: string): void {
  for (const id of requestIds) places.set(id, place)
  try {
    localStorage.setItem(PLACE, JSON.stringify([requestIds[0], place]))
  } catch {}
}

export function useAskUserForm(
  requests: () => readonly PendingQuestion[],
  handlers: {
    submit: (requestIds: string[]) => void
    updateAnswers: (answers: QuestionAnswers, requestId: string) => void
    /** Called if Enter is pressed while the answer is invalid. */
    correct: () => void
  },
  onReady: () => void,
): AskUserForm {
  const bindings = useShortcutBindings()
  const fitsPattern = usePatternCheck()
  const breaksLine = useLineBreakKey()
  const wanted = ref(0)
  const filter = ref('')
  const touched = reactive(new Set<string>())

  const rows = computed(() => listAskUserRows(requests()))
  // Check an empty text to start the pattern worker now. Otherwise the first answer would have to wait for it.
  for (const { questions } of requests())
    for (const { pattern } of questions) if (pattern) fitsPattern(pattern, '')
  const step = computed(() => Math.max(0, Math.min(wanted.value, rows.value.length - 1)))
  const row = computed(() => rows.value[step.value] ?? null)
  const errors = computed(() => askUserErrors(rows.value, fitsPattern))
  const idsOfRequests = () => requests().map(pendingQuestionKey)

  const requestIdOf = ({ request }: AskUserRow) => pendingQuestionKey(request)
  const fieldsOf = ({ question, custom }: AskUserRow) => (custom ? [question, custom] : [question])
  const keysOf = (one: AskUserRow) => fieldsOf(one).map(field => questionAnswerKey(requestIdOf(one), field))
  const keyOf = (field: AskUserQuestion) =>
    row.value ? questionAnswerKey(requestIdOf(row.value), field) : ''
  const isInvalid = (one: AskUserRow) => keysOf(one).some(key => errors.value.has(key))
  const touch = (one: AskUserRow) => keysOf(one).forEach(key => touched.add(key))
  const rowKey = (one: AskUserRow | null) => (one ? questionAnswerKey(requestIdOf(one), one.question) : null)
  const isLast = computed(() => step.value >= rows.value.length - 1)

  const place = findPlace(idsOfRequests()[0])
  wanted.value = Math.max(
    0,
    rows.value.findIndex(one => rowKey(one) === place),
  )
  let current = rowKey(row.value)
  watch(rows, now => {
    // Questions that were answered on another device disappear. Stay at the current question.
    const place = now.findIndex(one => rowKey(one) === current)
    if (place >= 0) wanted.value = place
  })
  watch(
    () => rowKey(row.value),
    key => {
      current = key
      filter.value = ''
      if (key) keepPlace(idsOfRequests(), key)
    },
    { flush: 'sync' },
  )

  function goTo(place: number): void {
    wanted.value = Math.max(0, Math.min(place, rows.value.length - 1))
  }
  function goToFirstInvalid(): void {
    const place = rows.value.findIndex(isInvalid)
    if (place < 0) return
    touch(rows.value[place]!)
    goTo(place)
  }
  function handlePrimary(): void {
    if (!row.value) return
    if (!isLast.value) {
      touch(row.value)
      if (!isInvalid(row.value)) goTo(step.value + 1)
      return
    }
    rows.value.forEach(touch)
    if (errors.value.size) goToFirstInvalid()
    else handlers.submit(idsOfRequests())
  }
  function goOnByKey(): void {
    const before = step.value
    handlePrimary()
    if (step.value === before && row.value && isInvalid(row.value)) handlers.correct()
  }
  const getAnswer = (field: AskUserQuestion) => row.value?.request.answers[questionKey(field)]
  function updateAnswer(field: AskUserQuestion, answer: QuestionAnswer): void {
    if (!row.value) return
    touched.add(keyOf(field))
    handlers.updateAnswers(setAskUserAnswer(row.value, field, answer), requestIdOf(row.value))
  }
  function pick(option: AskUserOption): void {
    const chosen = row.value
    if (!chosen) return
    updateAnswer(chosen.question, askUserOptionValue(option))
    if (!isLast.value) goTo(step.value + 1)
    else if (!rows.value.some(other => other !== chosen && isInvalid(other))) void nextTick(onReady)
  }
  function toggle(option: AskUserOption): void {
    const { question } = row.value!
    const answer = getAnswer(question)
    const values = Array.isArray(answer) ? answer : []
    updateAnswer(question, toggleListItem(values, askUserOptionValue(option)))
  }
  const visibleOptions = computed(() =>
    filterQuestionOptions(row.value?.question.options ?? [], filter.value),
  )
  const numbered = computed((): NumberedAnswer[] => {
    const choose = row.value && questionFieldType(row.value.question) === 'multi-select' ? toggle : pick
    return visibleOptions.value.map(option => ({ label: option.label, choose: () => choose(option) }))
  })

  /** Whether Enter leads to the next question. In a text field only if the same key would send a prompt. */
  function goesOn(event: KeyboardEvent): boolean {
    if (!(event.target as Element).matches('textarea')) return true
    const { sendAiPrompt, steerAiGeneration } = bindings.value
    const sends = [steerAiGeneration, sendAiPrompt].some(key => !!key && keyEventMatchesBinding(event, key))
    return sends && !breaksLine(event)
  }
  function handleKeydown(event: KeyboardEvent): void {
    // An answer moves the focus to the next field or the submit button, where a held Enter would write lines or submit.
    if (event.repeat && event.key === 'Enter') event.preventDefault()
    // Checkboxes prevent the default of Enter only to stay unchanged, so the key is free for the form.
    const isTaken = event.defaultPrevented && !(event.key === 'Enter' && isCheckbox(event.target))
    if (isTaken || event.isComposing || event.repeat) return
    const commands = {
      submitAiQuestion: goOnByKey,
      nextAiQuestion: () => goTo(step.value + 1),
      previousAiQuestion: () => goTo(step.value - 1),
    }
    const command = matchShortcutEvent(
      event,
      Object.keys(commands) as (keyof typeof commands)[],
      bindings.value,
      {
        extraScopes: ['aiPendingInput'],
      },
    )
    if (command) commands[command]()
    else if (isEnterInAnswer(event) && goesOn(event)) goOnByKey()
    else {
      const answer = numbered.value[(getNumberOfKey(event) ?? 0) - 1]
      if (!answer || isEditableElement(event.target)) return
      answer.choose()
    }
    event.preventDefault()
    event.stopPropagation()
  }

  return {
    count: computed(() => rows.value.length),
    step,
    row,
    isFirst: computed(() => step.value === 0),
    isLast,
    status: computed(() => {
      if (!row.value || fieldsOf(row.value).every(field => isBlankAnswer(getAnswer(field))))
        return 'unanswered'
      return isInvalid(row.value) ? 'needs attention' : 'answered'
    }),
    invalidSteps: computed(() => rows.value.flatMap((one, index) => (isInvalid(one) ? index + 1 : []))),
    canSubmit: computed(() => errors.value.size === 0),
    filter,
    showOptionFilter: computed(() => (row.value?.question.options?.length ?? 0) > FILTER_FROM),
    visibleOptions,
    numbered,
    getAnswer,
    getError: field => errors.value.get(keyOf(field)) ?? null,
    shouldShowError: field => touched.has(keyOf(field)),
    markTouched: field => touched.add(keyOf(field)),
    updateAnswer,
    pick,
    back: () => goTo(step.value - 1),
    goTo,
    goToRequest(requestId) {
      const place = rows.value.findIndex(one => requestIdOf(one) === requestId)
      if (place >= 0) goTo(place)
    },
    goToFirstInvalid,
    handlePrimary,
    handleKeydown,
  }
}
