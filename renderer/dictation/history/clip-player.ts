/*
 * Gives a history row one audio element for its whole life and a toggle that loads, plays or
 * pauses it.
 */
import { useEffect, useRef, useState } from 'react'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'

/** Plays a history row's clip, which is fetched at the first press and kept for as long as the row. */
export function useClipPlayer(id: string): { playing: boolean; toggle: () => Promise<void> } {
  const [playing, setPlaying] = useState(false)
  const sound = useRef<HTMLAudioElement>(null)
  useEffect(() => {
    const audio = new Audio()
    audio.onplay = () => setPlaying(true)
    audio.onpause = () => setPlaying(false)
    sound.current = audio
    return () => {
      // Cleared first, so a toggle still waiting for its clip finds no element and returns.
      sound.current = null
      audio.pause()
      URL.revokeObjectURL(audio.src)
    }
  }, [])

  const toggle = async () => {
    if (playing) return sound.current?.pause()
    if (!sound.current?.src) {
      const clip = await resultOf(bridge()?.dictation.history.clip(id))
      if (!clip.success || !clip.data || !sound.current) return
      // Two quick presses can both fetch; the second keeps the first one's URL, so only one object
      // URL exists to be revoked.
      sound.current.src ||= URL.createObjectURL(
        new Blob([clip.data as Uint8Array<ArrayBuffer>], { type: 'audio/mpeg' }),
      )
    }
    await sound.current.play().catch(() => {})
  }
  return { playing, toggle }
}
