const words = (text: string): readonly string[] => text.trim().split(/\s*[,\n]\s*/);

/** Chapter titles in lower case, in many languages. */
export const chapterTitleWords = {
  ignore: words(`
    preview, next episode preview, next time, eyecatch, eye catch, avant, next episode, coming up, next on, cold open
    teaser, trailer, extra, extras, pv
    vorschau, nächste folge, prochain épisode, bande annonce, avance, próximo episodio, anteprima, anticipazioni
    zapowiedź, анонс, в следующей серии, fragman
    予告, 次回予告, アイキャッチ, 예고, 预告, 預告
  `),
  postCredits: words(`
    post credits, post credit, post credits scene, post credit scene, after credits, after the credits
    after credits scene, mid credits, mid credits scene, stinger, end credits scene, credits scene
    nach dem abspann, szene nach dem abspann, abspannszene, post credit szene, szene im abspann
    scène post générique, post générique, après le générique, scène après le générique, scène inter générique
    poscréditos, postcréditos, escena poscréditos, escena post créditos, post créditos, después de los créditos
    pós créditos, cena pós créditos, após os créditos, depois dos créditos
    dopo i titoli di coda, scena dopo i titoli di coda, scena post credit, dopo i titoli
    na de aftiteling, scène na de aftiteling, scena po napisach, po napisach, po napisach końcowych
    сцена после титров, после титров, сцена в титрах, сцена після титрів, після титрів
    potitulková scéna, po titulcích, scéna po titulcích, po titulkoch, scéna po titulkoch
    stáblista utáni jelenet, stáblista után, scenă post generic, după generic, după genericul de final
    jenerik sonrası, jenerik sonrası sahne, μετά τους τίτλους, μετά τους τίτλους τέλους
    efter eftertexterna, scen efter eftertexterna, etter rulleteksten, scene etter rulleteksten
    efter rulleteksterne, scene efter rulleteksterne, lopputekstien jälkeen, lopputekstien jälkeinen kohtaus
    nakon odjavne špice, posle odjavne špice, после одјавне шпице, след надписите, след финалните надписи
    ما بعد الشارة, مشهد ما بعد النهاية, بعد شارة النهاية, אחרי הקרדיטים, סצנה אחרי הכתוביות
    پس از تیتراژ, بعد از تیتراژ, पोस्ट क्रेडिट, क्रेडिट के बाद, ฉากหลังเครดิต, หลังเครดิต
    sau danh đề, cảnh hậu danh đề, adegan pascakredit, setelah kredit
    ポストクレジット, エンドクレジット後, エンドロール後, エンディング後, cパート, おまけ, 쿠키, 쿠키 영상, 彩蛋, 片尾彩蛋
  `),
  intro: words(`
    intro, opening, opening credits, opening titles, opening theme, title sequence, main titles, op, ncop
    vorspann, titelsequenz, titelmelodie, générique de début, générique d'ouverture, générique début
    cabecera, créditos iniciales, créditos de apertura, tema de apertura, secuencia de apertura, apertura
    abertura, créditos iniciais, créditos de abertura, genérico inicial, genérico de abertura
    sigla, sigla iniziale, sigla di apertura, titoli di testa, begintitels, begingeneriek, openingstitels, intromuziek
    czołówka, napisy początkowe, заставка, вступительные титры, начальные титры, опенинг, интро
    вступні титри, початкові титри, опенінг, інтро, znělka, úvodní znělka, úvodní titulky, zvučka, úvodné titulky
    főcím, főcímdal, generic de început, genericul de început, açılış jeneriği, giriş jeneriği, açılış
    τίτλοι αρχής, τίτλοι έναρξης, förtexter, vinjett, fortekster, åpningsvignett, titelsekvens, alkutekstit, alkutunnus
    uvodna špica, najavna špica, уводна шпица, најавна шпица, начални надписи
    شارة البداية, تتر البداية, الشارة الافتتاحية, פתיח, כתוביות פתיחה, تیتراژ آغازین, تیتراژ ابتدایی
    शुरुआती क्रेडिट, शीर्षक गीत, เพลงเปิด, เครดิตเปิด, nhạc mở đầu, danh đề mở đầu, lagu pembuka, kredit pembuka
    オープニング, オープニングクレジット, 오프닝, 오프닝 크레딧, 片頭, 片头, 片頭曲, 片头曲
  `),
  recap: words(`
    recap, previously, previously on, last time, story so far, the story so far, summary
    was bisher geschah, rückblick, zusammenfassung, bisher bei, précédemment, résumé, récapitulatif
    anteriormente, resumen, en episodios anteriores, en capítulos anteriores, previamente, recapitulación
    resumo, recapitulação, nos episódios anteriores, no episódio anterior
    riassunto, nelle puntate precedenti, negli episodi precedenti, in precedenza
    wat voorafging, wat eraan voorafging, samenvatting, terugblik
    poprzednio, w poprzednim odcinku, w poprzednich odcinkach, streszczenie
    ранее, в предыдущих сериях, в прошлой серии, краткое содержание, раніше, у попередніх серіях, в попередній серії
    v minulém díle, minule jste viděli, rekapitulace, v minulej časti, rekapitulácia
    az előző részek tartalmából, előzmények, összefoglaló, din episoadele anterioare, rezumat, recapitulare
    önceki bölümde, geçen bölümde, özet, στα προηγούμενα, περίληψη, ανακεφαλαίωση
    detta har hänt, tidigare i, sammanfattning, tidligere i, oppsummering, sidste gang, aiemmin tapahtunutta, kertaus
    prethodno, u prethodnoj epizodi, претходно, у претходној епизоди, в предишния епизод, в предишните епизоди
    في الحلقة السابقة, في الحلقات السابقة, ملخص, בפרקים הקודמים, תקציר, آنچه گذشت, पिछले एपिसोड में, अब तक आपने देखा
    ความเดิม, ความเดิมตอนที่แล้ว, tóm tắt, ở tập trước, sebelumnya, rekap
    前回のあらすじ, あらすじ, 前回, これまでの話, 지난 이야기, 지난 줄거리, 前情提要, 前情回顾, 上集回顧
  `),
  credits: words(`
    credits, end credits, closing credits, ending credits, end titles, closing titles, ending, ending theme, outro
    ed, nced, staff roll, credit roll, final credits, final titles, credits roll, credit
    abspann, nachspann, schlusstitel, générique de fin, générique fin, générique final, crédits de fin
    créditos, créditos finales, créditos de cierre, tema de cierre
    créditos finais, encerramento, genérico final, ficha técnica
    titoli di coda, sigla finale, sigla di chiusura, crediti, aftiteling, eindtitels, eindgeneriek
    napisy końcowe, tyłówka, титры, финальные титры, заключительные титры, эндинг, финальная заставка
    титри, фінальні титри, кінцеві титри, ендінг, závěrečné titulky, závěrečná znělka, záverečné titulky
    stáblista, vége főcím, végefőcím, generic de final, genericul de final, kapanış jeneriği, bitiş jeneriği, kapanış
    τίτλοι τέλους, eftertexter, eftertexterna, sluttexter, rulletekst, rulleteksten, rulletekster, slutteksterne
    lopputekstit, lopputunnus, odjavna špica, završna špica, одјавна шпица, завршна шпица
    финални надписи, крайни надписи, شارة النهاية, تتر النهاية, الشارة الختامية, קרדיטים, כתוביות סיום
    تیتراژ پایانی, अंतिम क्रेडिट, क्रेडिट, เพลงปิด, เครดิตท้าย, เอนด์เครดิต, nhạc kết thúc, danh đề cuối
    lagu penutup, kredit penutup, kredit akhir
    エンディング, スタッフロール, エンドクレジット, エンドロール, クレジット, 엔딩, 엔딩 크레딧, 크레딧
    片尾, 片尾曲, 片尾字幕, 演职员表, 演職員表
  `),
  /** Words that match only a whole title, since they are common within other titles. */
  wholeTitleOnly: words('op, ed, ncop, nced, opening, ending, intro'),
  endSuffix: words('end'),
};
