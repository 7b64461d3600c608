/*
 * Supplies two lookup tables for spotting Japanese names in English text: everyday words that must
 * not be taken for a name, and Japanese spellings of places with the Latin name to write instead.
 * A place is one colon-separated token, with the Latin name first and its Japanese spellings
 * behind it. The map is turned around from these tokens once, when the module loads. Its lookups
 * are exact, so a caller has to bring a katakana word to hiragana before asking.
 */
import { wordSet, words } from './word-lists.ts'

/** Never names, also in the middle of an English sentence. */
export const COMMON_JAPANESE_WORDS =
  wordSet(`ありがとう ありがと ありがとうございます どうも よろしく よろしくおねがいします
  おねがい おねがいします すごい すごく おいしい うまい かわいい きれい やばい たのしい うれしい さびしい かっこいい おめでとう
  こんにちは こんばんは おはよう おはようございます さようなら じゃあね またね おやすみ おつかれ おつかれさま おつかれさまです
  いただきます ごちそうさま ごちそうさまでした がんばって がんばれ すみません すいません ごめん ごめんなさい だいじょうぶ
  なるほど そうですね そうそう はい いいえ いえ ええ うん まあ まじ ほんと ほんとう もちろん ただいま おかえり いってきます
  いってらっしゃい しつれいします どうぞ ちょっと ちょっとまって わかった わかりました すし おすし さしみ らーめん うどん そば
  てんぷら おにぎり おべんとう べんとう おちゃ まっちゃ さけ おさけ みそ なっとう かんぱい ばか あほ ねこ いぬ せんせい せんぱい
  こうはい しごと かいしゃ かいぎ しりょう しゅくだい べんきょう にほんご えいご きもち きもちいい ちょうだい ください かんじ
  ひらがな かたかな 資料 会議 仕事 会社 宿題 勉強 弁当 寿司 お寿司 刺身 漢字 日本語 英語 先生 先輩 後輩 頑張って 大丈夫 本当
  失礼します 宜しく 乾杯 気持ち 了解 承知 確認 連絡 予定 お願い お願いします 宜しくお願いします 有難う 御免`)

// a reading that is also an everyday word is left out: 秋田 as あきた, 大分 as だいぶ
const PLACES =
  words(`Hokkaido:北海道:ほっかいどう Aomori:青森:あおもり Iwate:岩手:いわて Miyagi:宮城:みやぎ Akita:秋田
  Yamagata:山形:やまがた Fukushima:福島:ふくしま Ibaraki:茨城:いばらき Tochigi:栃木:とちぎ Gunma:群馬:ぐんま
  Saitama:埼玉:さいたま Chiba:千葉:ちば Tokyo:東京:とうきょう Kanagawa:神奈川:かながわ Niigata:新潟:にいがた
  Toyama:富山:とやま Ishikawa:石川:いしかわ Fukui:福井:ふくい Yamanashi:山梨:やまなし Nagano:長野:ながの Gifu:岐阜:ぎふ
  Shizuoka:静岡:しずおか Aichi:愛知:あいち Mie:三重 Shiga:滋賀 Kyoto:京都:きょうと Osaka:大阪:おおさか
  Hyogo:兵庫:ひょうご Nara:奈良 Wakayama:和歌山:わかやま Tottori:鳥取:とっとり Shimane:島根:しまね
  Okayama:岡山:おかやま Hiroshima:広島:ひろしま Yamaguchi:山口:やまぐち Tokushima:徳島:とくしま Kagawa:香川:かがわ
  Ehime:愛媛:えひめ Kochi:高知:こうち Fukuoka:福岡:ふくおか Saga:佐賀 Nagasaki:長崎:ながさき Kumamoto:熊本:くまもと
  Oita:おおいた Miyazaki:宮崎:みやざき Kagoshima:鹿児島:かごしま Okinawa:沖縄:おきなわ
  Yokohama:横浜:よこはま Nagoya:名古屋:なごや Sapporo:札幌:さっぽろ Kobe:神戸:こうべ Sendai:仙台:せんだい
  Kawasaki:川崎:かわさき Kitakyushu:北九州:きたきゅうしゅう Kanazawa:金沢:かなざわ Hakodate:函館:はこだて Naha:那覇:なは
  Kamakura:鎌倉:かまくら Hakone:箱根:はこね Kyushu:九州:きゅうしゅう Shikoku:四国:しこく Honshu:本州:ほんしゅう
  Shibuya:渋谷:しぶや Shinjuku:新宿:しんじゅく Ginza:銀座:ぎんざ Roppongi:六本木:ろっぽんぎ Akihabara:秋葉原:あきはばら
  Harajuku:原宿:はらじゅく Ikebukuro:池袋:いけぶくろ Asakusa:浅草:あさくさ Shinagawa:品川:しながわ Meguro:目黒:めぐろ
  Ebisu:恵比寿:えびす Odaiba:お台場:おだいば`)

/** From a reading to the place's Latin name. */
export const PLACE_NAMES: ReadonlyMap<string, string> = new Map(
  PLACES.flatMap(place => {
    // "Osaka:大阪:おおさか" becomes two entries, 大阪 and おおさか, both giving Osaka, while "Akita:秋田" gives
    // one. If two places shared a spelling, the later one in the list would win.
    const [name = '', ...readings] = place.split(':')
    return readings.map(reading => [reading, name] as const)
  }),
)
