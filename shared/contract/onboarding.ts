/** Commands and events of this area. */
export interface OnboardingCommands {}

export interface OnboardingEvents {}
