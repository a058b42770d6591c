import type { PendingPermission } from './session-records.ts'

type Request = Pick<PendingPermission, 'toolTitle' | 'toolKind' | 'toolContent' | 'options'>

/** Whether a permission request approves a plan. Agents have no common way to say so, so its texts are checked. */
export function looksLikePlanApproval({ toolTitle, toolKind, toolContent, options }: Request): boolean {
  const kind = toolKind.toLowerCase()
  if ((kind.includes('switch') && kind.includes('mode')) || toolTitle.toLowerCase().includes('ready to code'))
    return true
  const content = (toolContent ?? '').trim()
  const isPlan = /^#{1,6}[ \t]+.*\bplan\b/im.test(content) || /\bexit[ \t]+plan[ \t]+mode\b/i.test(content)
  return (
    isPlan &&
    options.some(
      ({ kind: answer, title }) =>
        /^(allow|reject)/i.test(answer) || /yes|no|proceed|keep planning/i.test(title),
    )
  )
}

export function isPlanApprovalPermission(request: Request & { planApproval?: boolean }): boolean {
  return request.planApproval ?? looksLikePlanApproval(request)
}
