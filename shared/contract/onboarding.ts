/**
 * Onboarding adds no names to the merged maps, as both interfaces are empty.
 */
export interface OnboardingCommands {}

export interface OnboardingEvents {}
