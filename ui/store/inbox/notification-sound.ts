/*
 * Plays the notification sound from its start on one reused audio element, logging failures
 * instead of rejecting.
 */
import sound from './notification.mp3'

let player: HTMLAudioElement | null = null

export async function playNotificationSound(): Promise<void> {
  try {
    player ??= new Audio(sound)
    player.currentTime = 0
    await player.play()
  } catch (error) {
    console.warn('[notification] sound playback failed:', error)
  }
}
