interface Person {
  id: number;
  name: string;
  birthday: string;
  placeOfBirth: string;
  biography: string;
  knownFor: 'Acting' | 'Directing' | 'Writing';
}

const ACTORS = `
Ines Calloway|1988-03-14|Port Aldous|learned to act in a travelling puppet theatre and still carries a needle and thread on every set.
Tobias Renner|1979-11-02|Grauheim|was a ship's cook for six years before a director heard him tell a story in a harbour bar.
Maya Okonjo|1993-07-21|Lagos|studied astronomy, left for the stage a month before her final paper, and has played three scientists since.
Declan Marsh|1971-01-09|Galway|is known for men of few words, and for talking without a pause between takes.
Yuki Tanemura|1996-05-30|Sapporo|began as a voice in radio plays and does her own stunts against all advice.
Rafael Ibarra|1984-09-17|Oaxaca|sang in a wedding band until a casting agent turned out to be the bride's aunt.
Freya Lindqvist|1990-12-05|Umeå|grew up in a lighthouse and says that it taught her how to wait for a cue.
Samuel Adeyemi|1982-06-11|Ibadan|teaches stage fighting to children on Saturdays and has never lost a bout to them on purpose.
Clara Voss|1975-04-26|Lübeck|came to film late, after fifteen seasons at a small theatre above a bakery.
Noor Haddad|1998-10-19|Amman|was discovered reading poems on a night train and still writes one for each part she plays.
Jonah Whitlock|1986-02-28|Duluth|builds wooden canoes, two of which can be seen in his films.
Priya Ramanathan|1989-08-08|Madurai|danced for the national company before an injury sent her to her first audition.
Oskar Lindholm|1968-05-15|Turku|has played eleven kings, four of them twice.
Amara Diallo|1995-01-23|Dakar|made her first short film with a borrowed telephone and a very patient goat.
Felix Moreau|1991-09-03|Lyon|trained as a pastry cook, which explains his hands in every close-up.
Hana Kobayashi|2001-03-27|Kobe|started at nine as the voice of a talking umbrella.
Gideon Frost|1963-12-18|Whitby|has the lowest voice on British radio and a parrot that does it better.
Lucía Serrano|1987-07-07|Cádiz|races small sailing boats and reads every script at sea.
Emil Novak|1980-10-31|Brno|spent ten years in silent comedy before anyone heard him speak.
Tess Armitage|1999-06-02|Dunedin|won her first part by turning up at the wrong audition.
Kofi Mensah|1977-03-05|Accra|was a goalkeeper, a bus driver and a newsreader, in that order.
Ada Winterbourne|1958-08-12|Bath|has been on the stage since she was four and has no plans to leave it.
Leo Castellane|2008-04-16|Marseille|answered an advertisement for boys who can climb.
Mina Faraday|2009-11-24|Cardiff|plays the cello, badly by her own account, and the lead, very well by everyone else's.
Ravi Deshmukh|1973-02-14|Pune|wrote crossword puzzles for a newspaper and chooses his parts by their names.
Sofia Bellandi|1992-05-09|Trieste|grew up backstage at the opera, mostly asleep in the costume baskets.
Anton Grey|1966-07-29|Halifax|is the face people remember and the name they look up afterwards.
Wren Holloway|1997-09-12|Asheville|played the fiddle in the street until the street was needed for a film.
Ji-ho Seo|1994-12-01|Busan|swims in the sea every morning of the year, on location too.
Marta Kowalczyk|1981-04-04|Gdańsk|was a doctor in a small town hospital and is asked for advice on every set.
`;

const MAKERS = `
Elias Thornquist|1970-06-18|Bergen|Directing|makes films about weather and the people who stand in it.
Nadia Belkacem|1983-01-30|Oran|Directing|drew storyboards for fifteen years before she was given one to film.
Hiro Asakawa|1969-10-07|Kanazawa|Directing|paints the first frame of each of his films himself, and the last one too.
Beatrix Lowe|1978-03-22|Hull|Directing|learned to edit on wedding videos, and says that every film ends with a dance or a fight.
Mateo Quiroga|1985-12-12|Valparaíso|Directing|films only in natural light, whatever the producers say.
Astrid Falk|1974-08-25|Tromsø|Directing|spent a winter on a weather station, and has gone back with a camera ever since.
Julian Okoro|1990-02-03|Bristol|Directing|began with music videos for bands that no longer speak to one another.
Odile Garnier|1961-11-16|Rennes|Directing|has finished every film on time and none of them as planned.
Theo Blackwood|1976-05-01|Perth|Writing|writes in the mornings, on paper, with the radio on.
Lena Marchetti|1988-09-28|Turin|Writing|was a court reporter and never forgot how people really talk.
Cyrus Vale|1967-04-13|Portland|Writing|has written under four names and reviews the other three.
Ingrid Solberg|1992-07-19|Ålesund|Writing|keeps a box of overheard sentences and has used half of them.
Dara Finnegan|1980-01-06|Cork|Writing|wrote her first series in the back of a fish van.
Akemi Sato|1986-06-24|Nagoya|Writing|draws maps before she writes a word.
`;

function lines(text: string): string[][] {
  return text
    .trim()
    .split('\n')
    .map((line) => line.split('|'));
}

export const people: Person[] = [
  ...lines(ACTORS).map(([name, birthday, place, fact]) => ({ name, birthday, place, fact, knownFor: 'Acting' })),
  ...lines(MAKERS).map(([name, birthday, place, knownFor, fact]) => ({ name, birthday, place, fact, knownFor })),
].map(({ name, birthday, place, fact, knownFor }, index) => ({
  id: 70101 + index,
  name: name!,
  birthday: birthday!,
  placeOfBirth: place!,
  biography: `${name} ${fact}`,
  knownFor: knownFor as Person['knownFor'],
}));

const byName = new Map(people.map((person) => [person.name, person]));

export function personNamed(name: string): Person {
  const person = byName.get(name);
  if (!person) throw new Error(`Nobody here is called ${name}`);
  return person;
}
