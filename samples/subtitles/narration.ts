/*
 * Writes the dialogue of a sample film as timed cues, given its name, its length and a language.
 * The name decides where in the shared table of lines the film begins, and from there the lines
 * follow in order, wrapping around at the end. Timing depends on the English text and the position
 * in the list, never on the chosen language, so translations can replace each other cue by cue.
 * skipTimes.ts uses the same title and credits lengths, so a change to them moves the skip times
 * too.
 */
import { seededNumber } from '../library/library';

/**
 * The order is that of the columns in LINES, because a language's index here selects its column. A
 * new language needs a new last column in every row.
 */
const LANGUAGES = ['eng', 'fre', 'spa', 'ger', 'rus', 'jpn', 'ara'] as const;
export type Language = (typeof LANGUAGES)[number];

/** The subtitle lines of all films, each in every language of `LANGUAGES`. */
const LINES = `
Listen.|Écoute.|Escucha.|Hör zu.|Слушай.|聞いて。|اسمع.
It was quieter than I remembered.|C’était plus calme que dans mon souvenir.|Era más tranquilo de lo que recordaba.|Es war stiller, als ich es in Erinnerung hatte.|Здесь тише, чем я помню.|思っていたより静かだった。|كان المكان أهدأ مما أتذكر.
Nobody had told the birds that we were leaving.|Personne n’avait dit aux oiseaux que nous partions.|Nadie les dijo a los pájaros que nos íbamos.|Niemand hatte den Vögeln gesagt, dass wir gehen.|Никто не сказал птицам, что мы уходим.|私たちが去ることを、鳥には誰も教えなかった。|لم يخبر أحد الطيور أننا راحلون.
We walked until the road forgot us.|Nous avons marché jusqu’à ce que la route nous oublie.|Caminamos hasta que el camino nos olvidó.|Wir gingen, bis die Straße uns vergaß.|Мы шли, пока дорога нас не забыла.|道が私たちを忘れるまで歩いた。|مشينا حتى نسيَنا الطريق.
Do you still have the key?|Tu as toujours la clé ?|¿Aún tienes la llave?|Hast du den Schlüssel noch?|Ключ ещё у тебя?|鍵はまだ持ってる？|هل ما زال المفتاح معك؟
I have something that looks like it.|J’ai quelque chose qui y ressemble.|Tengo algo que se le parece.|Ich habe etwas, das so aussieht.|У меня есть кое-что похожее.|似たものなら持っている。|معي شيء يشبهه.
That will have to do.|Il faudra s’en contenter.|Tendrá que servir.|Das muss reichen.|Придётся обойтись этим.|それで十分だ。|لا بد أن يفي بالغرض.
The light here is never in a hurry.|Ici, la lumière n’est jamais pressée.|Aquí la luz nunca tiene prisa.|Das Licht hat es hier nie eilig.|Свет здесь никогда не спешит.|ここの光は決して急がない。|الضوء هنا لا يستعجل أبدًا.
My mother used to count the waves.|Ma mère comptait les vagues.|Mi madre contaba las olas.|Meine Mutter zählte immer die Wellen.|Моя мать считала волны.|母はよく波を数えていた。|كانت أمي تعدّ الأمواج.
How many were there?|Combien y en avait-il ?|¿Cuántas había?|Wie viele waren es?|И сколько их было?|いくつあったの？|وكم كان عددها؟
One fewer every year.|Une de moins chaque année.|Una menos cada año.|Jedes Jahr eine weniger.|Каждый год на одну меньше.|毎年ひとつずつ減っていった。|تنقص واحدة كل عام.
Something is moving over there.|Quelque chose bouge là-bas.|Algo se mueve allí.|Dort drüben bewegt sich etwas.|Там что-то движется.|あそこで何かが動いている。|شيء ما يتحرك هناك.
It has been following us since the morning.|Ça nous suit depuis ce matin.|Nos sigue desde la mañana.|Es folgt uns seit heute früh.|Оно идёт за нами с утра.|朝からずっとついて来ている。|إنه يتبعنا منذ الصباح.
Then it must be as tired as we are.|Alors ça doit être aussi fatigué que nous.|Entonces estará tan cansado como nosotros.|Dann ist es wohl so müde wie wir.|Значит, оно устало не меньше нашего.|それなら同じくらい疲れているはずだ。|إذن فهو متعب مثلنا.
I kept all your letters.|J’ai gardé toutes tes lettres.|Guardé todas tus cartas.|Ich habe alle deine Briefe aufgehoben.|Я сохранил все твои письма.|手紙は全部とってある。|احتفظت بكل رسائلك.
I never sent any.|Je n’en ai jamais envoyé.|Nunca envié ninguna.|Ich habe nie welche geschickt.|Я ни одного не отправляла.|一通も出していないのに。|لم أرسل أي رسالة.
That is why there are so many.|C’est pour ça qu’il y en a tant.|Por eso hay tantas.|Darum sind es so viele.|Поэтому их так много.|だからこんなにあるんだ。|لهذا هي كثيرة جدًا.
The wind has changed.|Le vent a tourné.|El viento ha cambiado.|Der Wind hat gedreht.|Ветер переменился.|風が変わった。|تغيرت الريح.
Say it again, but slower.|Redis-le, mais plus lentement.|Dilo otra vez, pero más despacio.|Sag es noch einmal, aber langsamer.|Повтори, только медленнее.|もう一度、もっとゆっくり言って。|قلها مرة أخرى، لكن ببطء.
There is always one more hill.|Il y a toujours une colline de plus.|Siempre hay una colina más.|Es kommt immer noch ein Hügel.|Всегда есть ещё один холм.|丘はいつももうひとつある。|هناك دائمًا تلة أخرى.
And behind it, somebody with a lamp.|Et derrière, quelqu’un avec une lampe.|Y detrás, alguien con una lámpara.|Und dahinter jemand mit einer Lampe.|А за ним кто-то с лампой.|その向こうに、灯りを持った誰かがいる。|وخلفها أحد يحمل مصباحًا.
You could have stayed.|Tu aurais pu rester.|Podrías haberte quedado.|Du hättest bleiben können.|Ты мог остаться.|残ることもできたのに。|كان بوسعك أن تبقى.
I did stay. It was the place that left.|Je suis resté. C’est l’endroit qui est parti.|Me quedé. Fue el lugar el que se fue.|Ich bin geblieben. Der Ort ist gegangen.|Я остался. Ушло само место.|残ったさ。去ったのは場所のほうだ。|لقد بقيت. المكان هو الذي رحل.
Look. It is starting.|Regarde. Ça commence.|Mira. Ya empieza.|Schau. Es fängt an.|Смотри. Начинается.|見て。始まるよ。|انظر. لقد بدأ.`
  .trim()
  .split('\n')
  .map((line) => line.split('|'));

/**
 * Times are in seconds from the start of the film.
 */
export interface Cue {
  start: number;
  end: number;
  text: string;
}

/**
 * The first line starts one second after this, at 10 seconds.
 */
export const TITLE_SECONDS = 9;
/**
 * Counted back from the end of the film.
 */
export const CREDITS_SECONDS = 12;

/** Seconds of silence after a line. Uneven as in speech, since a regular rhythm would match at many offsets. */
const PAUSES = [0.2, 0.2, 0.3, 0.4, 0.6, 0.9, 1.7, 2.8, 4.3];

/** The cues of a film, between its title and its credits. Their times are the same in every language. */
export function narration(film: string, seconds: number, language: Language): Cue[] {
  const column = LANGUAGES.indexOf(language);
  const first = seededNumber(film, LINES.length / 2) * 2;
  const cues: Cue[] = [];
  // The 3 seconds leave room for the longest English line, whose 47 characters take 2.78 seconds,
  // so no cue reaches into the credits. A line of more than 52 characters could. A film of 25
  // seconds or less gets no cues, and an endless one would never leave the loop.
  for (let start = TITLE_SECONDS + 1; start + 3 < seconds - CREDITS_SECONDS; ) {
    const line = LINES[(first + cues.length) % LINES.length]!;
    // Column 0 is English, whatever the language. "Listen." has 7 characters and lasts 0.9 + 0.28
    // = 1.18 seconds, so as the first line it ends at 11.18.
    const end = start + 0.9 + line[0]!.length * 0.04;
    cues.push({ start, end, text: line[column]! });
    // Picks a pause that looks random but is the same on each call. The new cue is already
    // counted: after the first, (31 + 7) % 101 = 38 and 38 % 9 = 2, a pause of 0.3 seconds. After
    // the second, 255 % 101 = 53 and 53 % 9 = 8, a pause of 4.3.
    start = end + PAUSES[((cues.length ** 3 * 31 + 7) % 101) % PAUSES.length]!;
  }
  return cues;
}

/**
 * Returns captions for the title, the middle and the credits. In a film of 600 seconds they run
 * from 2 to 7, 300 to 304 and 589 to 596. Their order matters, since toAss chooses the effect of
 * each by its index. The middle one can overlap spoken lines.
 */
export function signs(name: string, seconds: number): Cue[] {
  return [
    { start: 2, end: 7, text: name.toUpperCase() },
    { start: seconds / 2, end: seconds / 2 + 4, text: '♪ The road is long, the lamp is low ♪' },
    { start: seconds - CREDITS_SECONDS + 1, end: seconds - 4, text: 'Thank you for watching' },
  ];
}
