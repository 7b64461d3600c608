/*
 * Calls the PocketSphinx C library through koffi and gives its words times in milliseconds. A new
 * decoder has its model loaded and its first stretch open, so it can be fed at once. After `end`
 * the words have to be read before `start` opens the next stretch. Times run on from one stretch
 * to the next, less the sound that was fed twice.
 */
import koffi from 'koffi'
import { BYTES_PER_MS } from '../recognition.ts'
import type { Segment } from './words.ts'

const MODEL = '/usr/share/pocketsphinx/model/en-us'
const OPTIONS = {
  '-hmm': `${MODEL}/en-us`,
  '-lm': `${MODEL}/en-us.lm.bin`,
  '-dict': `${MODEL}/cmudict-en-us.dict`,
  '-logfn': '/dev/null',
}
const MS_PER_FRAME = 10

/**
 * The PocketSphinx library as Debian packs it. Its command line program tells words only after a pause; the
 * library tells its guess at any time. One stretch of speech at a time: `start`, `hear`…, `end`.
 */
export class Decoder {
  readonly #calls = loadLibrary()
  readonly #decoder: unknown
  /**
   * The sum of all sound that `start` fed again. The library counts it twice, so `segments` takes
   * it off: after 300 ms of repetition, frame 500 is at 4700 ms, not 5000.
   */
  #repeatedMs = 0

  constructor() {
    const { ps_args, cmd_ln_parse_r, ps_init, ps_start_stream } = this.#calls
    const options = Object.entries(OPTIONS).flat()
    // Names and values alternate in one flat list, and its length counts both.
    this.#decoder = ps_init(cmd_ln_parse_r(null, ps_args(), options.length, options, 1))
    if (!this.#decoder) throw new Error(`There is no English model in ${MODEL}.`)
    ps_start_stream(this.#decoder)
    this.start()
  }

  get isSpeech(): boolean {
    return this.#calls.ps_get_in_speech(this.#decoder) !== 0
  }

  /** The next stretch may begin with sound that was heard before. */
  start(again = Buffer.alloc(0)): void {
    this.#calls.ps_start_utt(this.#decoder)
    this.#repeatedMs += again.length / BYTES_PER_MS
    this.feed(again)
  }

  feed(sound: Buffer): void {
    // The length is in samples of 2 bytes. The zeros ask for a search at once and say that more of
    // the stretch may follow.
    this.#calls.ps_process_raw(this.#decoder, sound, sound.length / 2, 0, 0)
  }

  /** Looks at the whole stretch once more; `segments` then answers the result. */
  end(): void {
    this.#calls.ps_end_utt(this.#decoder)
  }

  segments(): Segment[] {
    const { ps_seg_iter, ps_seg_next, ps_seg_word, ps_seg_frames, ps_seg_prob, logmath_exp } = this.#calls
    const scale = this.#calls.ps_get_logmath(this.#decoder)
    const segments: Segment[] = []
    // The library frees the iterator when it steps past the last word, so leaving this loop early
    // would leak it.
    for (let at = ps_seg_iter(this.#decoder); at; at = ps_seg_next(at)) {
      // C writes through pointers here; koffi puts the results into these arrays of one.
      const first = [0]
      const last = [0]
      ps_seg_frames(at, first, last)
      // The last frame belongs to the word, hence the 1: frames 10 to 19 last from 100 to 200 ms.
      segments.push({
        text: ps_seg_word(at),
        startMs: first[0]! * MS_PER_FRAME - this.#repeatedMs,
        endMs: (last[0]! + 1) * MS_PER_FRAME - this.#repeatedMs,
        confidence: Math.min(1, logmath_exp(scale, ps_seg_prob(at, null, null, null))),
      })
    }
    return segments
  }
}

/**
 * koffi converts arguments by these prototypes alone, so they have to match the C functions
 * exactly.
 */
function loadLibrary() {
  const base = koffi.load('libsphinxbase.so.3')
  const sphinx = koffi.load('libpocketsphinx.so.3')
  return {
    cmd_ln_parse_r: base.func('void *cmd_ln_parse_r(void *, void *, int, const char **, int)'),
    logmath_exp: base.func('double logmath_exp(void *, int)'),
    ps_args: sphinx.func('void *ps_args()'),
    ps_init: sphinx.func('void *ps_init(void *)'),
    ps_start_stream: sphinx.func('int ps_start_stream(void *)'),
    ps_start_utt: sphinx.func('int ps_start_utt(void *)'),
    ps_process_raw: sphinx.func('int ps_process_raw(void *, const uint8_t *, size_t, int, int)'),
    ps_get_in_speech: sphinx.func('uint8_t ps_get_in_speech(void *)'),
    ps_end_utt: sphinx.func('int ps_end_utt(void *)'),
    ps_get_logmath: sphinx.func('void *ps_get_logmath(void *)'),
    ps_seg_iter: sphinx.func('void *ps_seg_iter(void *)'),
    ps_seg_next: sphinx.func('void *ps_seg_next(void *)'),
    ps_seg_word: sphinx.func('const char *ps_seg_word(void *)'),
    ps_seg_frames: sphinx.func('void ps_seg_frames(void *, _Out_ int *, _Out_ int *)'),
    ps_seg_prob: sphinx.func('int ps_seg_prob(void *, void *, void *, void *)'),
  }
}
