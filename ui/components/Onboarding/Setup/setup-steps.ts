import type { Component } from 'vue'
import type { SetupStep } from '@/model/onboarding/first-run-setup.ts'
import SetupAccountsStep from './SetupAccountsStep.vue'
import SetupAgentsStep from './SetupAgentsStep.vue'
import SetupProjectsStep from './SetupProjectsStep.vue'
import SetupReady from './SetupReady.vue'
import SetupWelcome from './SetupWelcome.vue'

export const setupScreens: Record<SetupStep, Component> = {
  welcome: SetupWelcome,
  projects: SetupProjectsStep,
  agents: SetupAgentsStep,
  accounts: SetupAccountsStep,
  ready: SetupReady,
}
