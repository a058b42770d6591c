import { isValidVariablePath, templateSpans } from '@shared/automation-templates.ts'

export interface WrittenExpression {
  source: string
  from: number
  to: number
}
/** The expressions that the backend must check. Plain variable paths are always valid. */
export function listExpressions(text: string, isExpression: boolean): WrittenExpression[] {
  if (!isExpression || text.includes('{{'))
    return templateSpans(text).filter(({ source }) => source && !isValidVariablePath(source))
  const source = text.trim()
  return source ? [{ source, from: 0, to: text.length }] : []
}
