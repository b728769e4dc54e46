export interface SeriesInfo {
  id: string;
  name: string;
  rating: number;
  certification: string;
  genres: string;
  tagline: string;
  description: string;
  creator: string;
  cast: string;
  country: string;
  language: string;
  network: string;
  /** In minutes, per episode. */
  runtime: number;
  /** Finished seasons, with one episode per week since the date `from`. Titles are separated by "|". */
  past: { number: number; from: string; titles: string }[];
  /** A season that is always running, with released and future episodes. `shift` moves its dates, in days. */
  running?: { number: number; titles: string; shift: number };
  /** A season that always starts in a few weeks. */
  coming?: { number: number; titles: string; shift: number };
  /** ID in an anime catalogue, for series that are also listed there. */
  kitsuId?: number;
}

const FORTY_FOUR_CHAPTERS = `
The Folded Letter|Rain on the East Gate|A Sword of Rice Paper|The Heron Bridge|Nine Cups of Tea|The Blind Gardener|
Smoke over Kirishi|The Ferryman's Price|Two Left Sandals|The Lantern Army|Ink and Iron|The Crane That Would Not Fly|
Snow Country|The Bell Without a Tongue|A Duel at Low Tide|The Borrowed Name|Seven Steps Back|The Salt Road|
Master of the Small House|The Paper Wall|Wind from the Capital|A Song for Wolves|The Third Brother|Ash Festival|
The Broken Comb|Under the Persimmon Tree|The Mirror Pond|An Honest Thief|Winter Barley|The Silent Drum|
The Road to Hane|What the Fox Sold|A Roof in the Storm|The Red Thread|The General's Kite|Low Moon, Long Shadow|
The Unwritten Page|A House of Cranes|Nightingale Floor|The Last Fold|Spring Thaw|The Empty Scabbard|
A Thousand Wings|The Letter Unfolded`.replaceAll('\n', '');

export const series: SeriesInfo[] = [
  {
    id: 'tt9920001',
    name: 'Harbour Lights',
    rating: 8.7,
    certification: 'TV-14',
    genres: 'Drama, Mystery, Crime',
    tagline: 'Every lighthouse has a blind side.',
    description:
      'After her brother disappears, a police diver comes home to the island where their family kept the light for six generations. The lamp has been automatic for thirty years, but somebody still signs the log book.',
    creator: 'Astrid Falk',
    cast: 'Freya Lindqvist as Mara Tveit, Tobias Renner as Jens Holm, Clara Voss as Solveig Tveit, Jonah Whitlock as Father Aune, Noor Haddad as Leila Amrani',
    country: 'Norway',
    language: 'English',
    network: 'Northlight',
    runtime: 3,
    past: [
      {
        number: 1,
        from: '2022-09-04',
        titles: 'The Log Book|Low Water|Keeper|The Fog Signal|Dead Reckoning|Salt|The Blind Side|All Hands',
      },
      {
        number: 2,
        from: '2023-09-03',
        titles: 'Flotsam|The Other Island|Ballast|A Light in March|Undertow|The Diver|Lee Shore|Home Port',
      },
      {
        number: 3,
        from: '2024-09-08',
        titles: 'Spring Tide|The Wreck of the Aurora|Soundings|Cold Water|The Pilot|Storm Glass|Wake|Land Ho',
      },
    ],
    running: {
      number: 4,
      titles:
        'The New Lamp|Slack Water|Driftwood|Night Signals|The Inspector|Northerly|The Long Watch|Lights Out|Morning',
      shift: 0,
    },
  },
  {
    id: 'tt9920002',
    name: 'The Kestrel Line',
    rating: 8.5,
    certification: 'TV-14',
    genres: 'Sci-Fi, Adventure, Drama',
    tagline: 'Next stop: everywhere.',
    description:
      'The night train Kestrel crosses nine planets on one ticket. Its crew keep the engine warm, the passengers apart and the timetable secret, because the last stop has never been the same twice.',
    creator: 'Theo Blackwood',
    cast: 'Maya Okonjo as Conductor Vesper, Samuel Adeyemi as Stoker Bram, Yuki Tanemura as Inez Rook, Gideon Frost as The Engine, Leo Castellane as Ticketless',
    country: 'Canada',
    language: 'English',
    network: 'Halcyon',
    runtime: 3,
    past: [
      {
        number: 1,
        from: '2024-02-06',
        titles:
          'All Aboard|The Planet of Umbrellas|Dining Car|A Minute on Meridian|The Sleeping Carriage|Lost Property|Single Track|The Whistle|Mind the Void|Terminus',
      },
    ],
    running: {
      number: 2,
      titles:
        'Return Ticket|The Glass Station|First Class|Leaves on the Line|The Inspector of Clocks|Quiet Coach|Signal Failure|A Planet for Two|Last Orders|The Last Stop',
      shift: 2,
    },
  },
  {
    id: 'tt9920003',
    name: 'Ash and Ivory',
    rating: 8.3,
    certification: 'TV-MA',
    genres: 'Fantasy, Drama, Adventure',
    tagline: 'One throne. Two chairs.',
    description:
      'Twin queens rule a divided kingdom from the same castle and have not spoken since the coronation. Their letters are carried by a girl who has learned to read, and to improve them.',
    creator: 'Nadia Belkacem',
    cast: 'Clara Voss as Queen Ysolde, Marta Kowalczyk as Queen Maren, Tess Armitage as Wren, Oskar Lindholm as Lord Harrow, Rafael Ibarra as Captain Ruy',
    country: 'Ireland',
    language: 'English',
    network: 'Nine Lanterns',
    runtime: 3,
    past: [
      {
        number: 1,
        from: '2021-04-11',
        titles:
          'The Two Keys|Ash|Ivory|A Letter for Her Majesty|The Long Table|Hawks|The Bridge of Nine|Snow in the Throne Room',
      },
      {
        number: 2,
        from: '2022-04-10',
        titles:
          'Ink|The Winter Tax|A Quiet War|Poison, Gently|The Masked Supper|Siege|The Third Chair|What the Messenger Knew',
      },
      {
        number: 3,
        from: '2024-04-14',
        titles: 'The Empty Hall|Blood and Wax|The Forged Peace|Embers|The Road Home|One Crown',
      },
    ],
  },
  {
    id: 'tt9920004',
    name: 'Small Hours',
    rating: 8.1,
    certification: 'TV-14',
    genres: 'Comedy, Romance',
    tagline: 'Open till you feel better.',
    description:
      'A diner that opens at midnight and closes at dawn, its cook who never sleeps, and the regulars who should.',
    creator: 'Dara Finnegan',
    cast: 'Emil Novak as Milo, Priya Ramanathan as Tara, Kofi Mensah as Big Ben, Ada Winterbourne as Mrs Lark, Ji-ho Seo as Danny',
    country: 'United States',
    language: 'English',
    network: 'Canal Azul',
    runtime: 2,
    past: [
      {
        number: 1,
        from: '2023-01-12',
        titles: 'Midnight|Eggs Any Way|The Jukebox|Table for None|Decaf|Lost Keys|The Health Inspector|Dawn',
      },
      {
        number: 2,
        from: '2024-01-11',
        titles: 'Still Open|The Night Shift Choir|Pie|Two Spoons|Power Cut|The Rival|Mrs Lark Sleeps In|Last Song',
      },
    ],
    running: {
      number: 3,
      titles:
        'New Menu|The Baby|A Man Walks In|Hot Sauce|The Wedding Party|Clocks Go Back|Rain Check|The Regular|Closing Time|Breakfast',
      shift: 4,
    },
  },
  {
    id: 'tt9920005',
    name: 'Meridian Station',
    rating: 7.9,
    certification: 'TV-MA',
    genres: 'Thriller, Sci-Fi, Mystery',
    tagline: 'Six months of night. Seven people. Eight beds slept in.',
    description:
      'The winter crew of an Antarctic station drills into a lake that has been dark for fifteen million years. On the first night the lake knocks back.',
    creator: 'Astrid Falk',
    cast: 'Marta Kowalczyk as Dr Irena Zajac, Ravi Deshmukh as Sunil, Tobias Renner as Brandt, Wren Holloway as Casey, Anton Grey as The Seventh Man',
    country: 'New Zealand',
    language: 'English',
    network: 'Northlight',
    runtime: 3,
    past: [
      { number: 0, from: '2025-05-30', titles: 'Making the Ice|The Station Cook’s Diary' },
      {
        number: 1,
        from: '2025-06-06',
        titles: 'Sunset|Core Sample|White Noise|The Eighth Bed|Generator Two|Whiteout|What the Lake Said|Sunrise',
      },
    ],
    running: {
      number: 2,
      titles: 'Relief Crew|Thin Ice|The Recording|Minus Sixty|Crevasse|The Other Station|Blackout|Thaw',
      shift: 5,
    },
  },
  {
    id: 'tt9920006',
    name: 'Mochi and the Moon Rabbits',
    rating: 8.4,
    certification: 'TV-Y',
    genres: 'Animation, Kids, Family',
    tagline: 'Hop first. Ask later.',
    description:
      'Every night three rabbits pound rice cakes on the moon, and every night one of them falls off. Mochi, aged six, helps them home before bedtime.',
    creator: 'Akemi Sato',
    cast: 'Hana Kobayashi as Mochi, Mina Faraday as Hop, Leo Castellane as Skip, Felix Moreau as Plop',
    country: 'Japan',
    language: 'Japanese',
    network: 'Paperboat',
    runtime: 2,
    past: [
      {
        number: 1,
        from: '2022-10-01',
        titles:
          'The Rabbit in the Rice|A Ladder of Stars|The Sleepy Comet|Plop Falls Twice|The Moon Has a Cold|Who Took the Dark?|Umbrella Boat|The Very Big Small Drum|Night Bakery|Goodnight, Moon Rabbits',
      },
    ],
    running: {
      number: 2,
      titles:
        'Hop, Skip and Plop|The Cloud Laundry|A Tooth for the Moon|The Lost Yawn|Snow Mochi|The Tide Who Was Late|Mister Nobody|The Upside-Down Picnic|Shadow Soup|The Longest Bedtime|A Rabbit for Mochi|See You Tomorrow',
      shift: 6,
    },
  },
  {
    id: 'tt9920007',
    name: 'Skybound Academy',
    rating: 8.2,
    certification: 'TV-PG',
    genres: 'Animation, Action, Fantasy',
    tagline: 'Gravity is an elective.',
    description:
      'On a school that floats above the clouds, Ren Aozora fails every subject but falling. Then the islands begin to sink, and falling turns out to be the one thing nobody else can do.',
    creator: 'Hiro Asakawa',
    cast: 'Yuki Tanemura as Ren Aozora, Hana Kobayashi as Sora Minami, Ji-ho Seo as Kaito, Gideon Frost as Headmaster Nimbus',
    country: 'Japan',
    language: 'Japanese',
    network: 'Paperboat',
    runtime: 3,
    past: [
      {
        number: 1,
        from: '2024-10-05',
        titles:
          'The Boy Who Fell Up|Cloud Nine Cafeteria|The Wind Exam|Sora’s Secret|A Duel Above the Rain|The Anchor|Lightning Club|The Library of Breezes|Kaito Stands Still|The Sinking Island|Freefall|Ground',
      },
    ],
    running: {
      number: 2,
      titles:
        'Second Term|The Transfer Student|Updraft|The Festival of Kites|Below the Clouds|The Broken Compass|Thunderhead|What Nimbus Hid|The Eye|Featherweight|The Last Lesson|Skybound',
      shift: 1,
    },
    kitsuId: 990007,
  },
  {
    id: 'tt9920008',
    name: 'Blade of the Paper Crane',
    rating: 8.6,
    certification: 'TV-14',
    genres: 'Animation, Action, History',
    tagline: 'Fold once. Strike never.',
    description:
      'A swordsman who has sworn never to draw his blade again walks the old road east with a letter that he cannot read. Everyone he meets folds it a little smaller.',
    creator: 'Akemi Sato',
    cast: 'Ji-ho Seo as Tsuru, Yuki Tanemura as Oyuki, Ravi Deshmukh as The Ferryman, Clara Voss as Lady Hane',
    country: 'Japan',
    language: 'Japanese',
    network: 'Paperboat',
    runtime: 2,
    past: [],
    running: { number: 1, titles: FORTY_FOUR_CHAPTERS, shift: 3 },
    kitsuId: 990008,
  },
  {
    id: 'tt9920009',
    name: "Inspector Oda's Umbrella",
    rating: 7.8,
    certification: 'TV-PG',
    genres: 'Crime, Comedy, Mystery',
    tagline: 'It never rains. It confesses.',
    description:
      'The most absent-minded inspector in Yokohama leaves his umbrella at every scene of crime. It always turns out to be the right place.',
    creator: 'Hiro Asakawa',
    cast: 'Ravi Deshmukh as Inspector Oda, Hana Kobayashi as Constable Mei, Anton Grey as Mr Finch',
    country: 'Japan',
    language: 'Japanese',
    network: 'Nine Lanterns',
    runtime: 2,
    past: [
      {
        number: 1,
        from: '2022-03-03',
        titles: 'Light Drizzle|The Stolen Puddle|Scattered Showers|A Dry Spell|The Second Umbrella|Downpour',
      },
      {
        number: 2,
        from: '2023-03-02',
        titles: 'Fog over Pier Nine|The Man Who Hated Rain|Hail|The Parasol Murders|Rainbow|Clear Skies',
      },
    ],
  },
  {
    id: 'tt9920010',
    name: 'The Orchard',
    rating: 8.0,
    certification: 'TV-14',
    genres: 'Drama, Family',
    tagline: 'Some things only grow apart.',
    description:
      'Four sisters inherit four corners of one apple orchard, and a will that gives the house to whoever stays longest.',
    creator: 'Lena Marchetti',
    cast: 'Sofia Bellandi as Agnes, Noor Haddad as Iris, Tess Armitage as Poppy, Marta Kowalczyk as Ruth, Declan Marsh as Uncle Col',
    country: 'Italy',
    language: 'Italian',
    network: 'Canal Azul',
    runtime: 3,
    past: [
      { number: 1, from: '2020-10-04', titles: 'Windfall|Grafting|The South Wall|Blossom|Frost|Harvest' },
      { number: 2, from: '2021-10-03', titles: 'Bare Branches|Bees|The Fence|Cider|A Late Spring|The House' },
    ],
  },
  {
    id: 'tt9920011',
    name: 'Wild Latitudes',
    rating: 8.9,
    certification: 'TV-G',
    genres: 'Documentary, Adventure',
    tagline: 'One line around the world. Everything that lives on it.',
    description:
      'Each part follows one line of latitude around the earth, from the ice to the equator, and the animals that cross it every year without noticing.',
    creator: 'Mateo Quiroga',
    cast: 'Gideon Frost as Narrator',
    country: 'Chile',
    language: 'English',
    network: 'Northlight',
    runtime: 3,
    past: [
      {
        number: 1,
        from: '2025-03-09',
        titles:
          'Eighty North: Ice|Sixty North: Forest|Forty North: Steppe|Twenty North: Sand|Zero: River|Twenty South: Reef',
      },
    ],
    running: {
      number: 2,
      titles:
        'The Long Night|The Great Thaw|The Wind Road|The Dry Sea|The Floating Forest|The Coral City|The Last Cape|Home',
      shift: 0,
    },
  },
  {
    id: 'tt9920012',
    name: 'Copper Canyon',
    rating: 7.7,
    certification: 'TV-14',
    genres: 'Western, Drama, Crime',
    tagline: 'The railway stops here. So does the law.',
    description:
      'The telegraph girl of a mining town at the end of the line begins to answer messages that were never meant for her.',
    creator: 'Cyrus Vale',
    cast: 'Wren Holloway as Ada Pike, Rafael Ibarra as Marshal Vega, Jonah Whitlock as Preacher Moss, Amara Diallo as Josephine Reed',
    country: 'United States',
    language: 'English',
    network: 'Halcyon',
    runtime: 3,
    past: [
      {
        number: 1,
        from: '2021-01-15',
        titles: 'End of the Line|Dot Dash|Fool’s Gold|The Water Right|Payday|High Iron|The Hanging Tree|Stop',
      },
      {
        number: 2,
        from: '2023-01-13',
        titles: 'Ghost Train|The Assayer|Sixteen Tons|Red Dust|The Widow’s Claim|Dynamite|The Bridge|Full Stop',
      },
    ],
  },
  {
    id: 'tt9920013',
    name: 'Static Bloom',
    rating: 7.6,
    certification: 'TV-MA',
    genres: 'Horror, Thriller, Mystery',
    tagline: 'Do not adjust your garden.',
    description:
      'In a quiet suburb all the flowers turn towards the television. Then they begin to turn towards the neighbours.',
    creator: 'Ingrid Solberg',
    cast: 'Tess Armitage as Nora Vance, Samuel Adeyemi as Theo Vance, Ada Winterbourne as Mrs Applegate, Anton Grey as Channel Four',
    country: 'United States',
    language: 'English',
    network: 'Nine Lanterns',
    runtime: 3,
    past: [
      { number: 1, from: '2025-10-10', titles: 'Snow|Test Pattern|Perennials|Dead Air|Greenhouse|Late Show|Sign-Off' },
    ],
    coming: { number: 2, titles: 'Reruns|Pollen|The Weather Girl|Nightshade|Antenna|Harvest Moon', shift: 5 },
  },
  {
    id: 'tt9920014',
    name: 'Rocket Rascals',
    rating: 7.9,
    certification: 'TV-Y7',
    genres: 'Animation, Kids, Comedy',
    tagline: 'Three, two, oops.',
    description:
      'Three inventors aged eight, eight and nearly eight have built a rocket out of a bathtub. It only goes to places that are not on the homework list.',
    creator: 'Beatrix Lowe',
    cast: 'Mina Faraday as Dot, Leo Castellane as Max, Hana Kobayashi as Gizmo',
    country: 'United Kingdom',
    language: 'English',
    network: 'Paperboat',
    runtime: 2,
    past: [
      {
        number: 1,
        from: '2024-06-01',
        titles:
          'Bathtub One|The Planet of Socks|Homework Eater|Gizmo Grows Up|Jelly Gravity|The Moon Is Closed|Dad in Space|Robot Recess|A Comet Called Kevin|Splashdown',
      },
    ],
    running: {
      number: 2,
      titles:
        'Bathtub Two|The Slow Race|Aliens for Tea|The Invisible Dog|Backwards Day|Bubble Trouble|Max Forgets|The Great Marble|Lights Off|The School Trip',
      shift: 3,
    },
  },
];
