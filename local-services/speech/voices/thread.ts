import { parentPort, workerData } from 'node:worker_threads'
import { speakersOfWords } from './speakers-of-words.ts'

// Seconds of arithmetic, which would hold up the other services.

const { sound, words } = workerData
const samples = new Int16Array(sound.slice(0, sound.length & ~1).buffer)
parentPort?.postMessage(speakersOfWords(samples, words))
