import { invokeBackend } from '@/platform/backend-bridge.ts'

const MOST_ANSWERS = 200
const answers = new Map<string, Promise<string | null>>()

/** What is wrong with an expression, or null. Each is asked for once; a backend that can't be asked finds nothing wrong. */
export function judgeExpression(source: string): Promise<string | null> {
  const known = answers.get(source)
  if (known) return known
  const answer = invokeBackend('automation_validate_expression', { source }).then(
    ({ error, ok }) => (ok ? null : error || 'Invalid expression'),
    () => {
      answers.delete(source)
      return null
    },
  )
  answers.set(source, answer)
  if (answers.size > MOST_ANSWERS) answers.delete(answers.keys().next().value!)
  return answer
}
