import { inject, type InjectionKey, provide } from 'vue'
import type { TemplateVariable } from '@/model/automations/template-variables.ts'

type Variables = () => readonly TemplateVariable[]
const KEY: InjectionKey<Variables> = Symbol('automation-template-variables')

export function provideAutomationTemplateVariables(variables: Variables): void {
  provide(KEY, variables)
}
export function useAutomationTemplateVariables(): Variables {
  return inject(KEY, () => [])
}
