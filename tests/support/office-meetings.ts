/*
 * Parses one block of text into meetings for tests and collects from them the people who speak.
 * The text is cut into meetings at its heading lines, each meeting into turns, and each turn into
 * a speaker and words. The people come from the parsed turns, not from the names in the headings.
 * This runs once, when the module loads, so importers of the same module instance share the same
 * objects, and a test that changes one changes it for the others. The meetings refer back to each
 * other, so a fact edited in one can contradict a later one.
 */
import type { TestMeeting } from './memory.ts'

/** What a small company talked about in one autumn, as people say it: seldom in the words of a later question. */
const TRANSCRIPTS = `
# Office move | 2026-09-02 | Me, Beatriz Lopes, Wim de Vries
Me: Right, the lease on Canal Street runs out at the end of January, so we need somewhere to go.
Beatriz Lopes: I saw three places. The one by the old tram depot is the cheapest but it has no lift.
Wim de Vries: No lift is a problem, the server cabinet weighs two hundred kilos.
Beatriz Lopes: Then the second floor on Mill Lane. Eleven hundred square metres, six thousand two hundred a month.
Me: That's more than now, but the loading bay alone saves us the courier.
Wim de Vries: I'd go for Mill Lane. We could be in by the second week of January.
Me: Okay, let's sign that one. Beatriz, can you send the papers to the landlord?
Beatriz Lopes: I'll do it on Thursday. And somebody has to tell the cleaning company.
Me: I'll call them.
# Weekly catch-up | 2026-09-07 | Me, Marek Dvorak, Ingrid Solheim
Me: Morning. Marek, how was the week?
Marek Dvorak: Busy. The frame welder was down for two days, so we are forty units behind.
Ingrid Solheim: I can push the Bergen shop back by a week, they have stock.
Marek Dvorak: Good. Also, I should say it now, my wife got a post in Graz, so we're leaving in spring.
Me: Oh. Congratulations to her. Are you staying with us?
Marek Dvorak: I'd like to, remotely, if the workshop can live with that.
Ingrid Solheim: Let's think about who runs the floor then.
Me: We talk about it properly next month.
# Supplier review | 2026-09-10 | Me, Kofi Mensah, Nadia Farouk
Kofi Mensah: The tyre people raised everything by nine percent. Third time in a year.
Nadia Farouk: And a tenth of the last pallet had cracked valves.
Me: What are the alternatives?
Kofi Mensah: There's a family firm near Porto. A bit dearer per piece but they take back what is broken.
Nadia Farouk: I had samples on the test rig for two weeks. They held up better than what we have.
Me: Then move half of the volume to Porto and see how it goes until Christmas.
Kofi Mensah: I'll write to both today.
# Trade fair planning | 2026-09-15 | Me, Ingrid Solheim, Dylan Hughes
Dylan Hughes: The stand in Cologne is thirty square metres, corner position, hall four.
Ingrid Solheim: Last time we had too many people and nobody to talk to visitors after three.
Me: Shifts, then. Four of us, two at a time.
Dylan Hughes: For the hotel I reserved rooms at the Lindenhof, it's ten minutes on foot.
Ingrid Solheim: I want the cargo bike at the front, not the racing frame. That's what people ask about.
Me: Agreed. Dylan, who prints the leaflets?
Dylan Hughes: The shop round the corner from my flat, two thousand copies, German and English.
# Cargo bike design | 2026-09-17 | Me, Aiko Mori, Marek Dvorak
Aiko Mori: The box is now birch plywood rather than aluminium. It's three kilos lighter.
Marek Dvorak: And how does it cope with rain?
Aiko Mori: Two coats of lacquer. I left one on my balcony since June and it's fine.
Me: What about children? Parents will ask how many fit.
Aiko Mori: Three small ones or two and the shopping. The belts are certified up to the age of seven.
Marek Dvorak: The steering still pulls to the left under load.
Aiko Mori: Yes, the linkage flexes. I'm trying a thicker rod this week.
# Hiring for the workshop | 2026-09-22 | Me, Beatriz Lopes, Marek Dvorak
Beatriz Lopes: We have fourteen applications for the workshop lead, four are worth a call.
Marek Dvorak: The one from the shipyard, Rosa Benitez, has run a team of twenty.
Me: What does she ask for?
Beatriz Lopes: Fifty-four thousand, and Fridays off because she coaches a rowing club.
Marek Dvorak: I'd take her tomorrow. Someone like that doesn't stay on the market.
Me: Invite her for a trial day. Beatriz, could you arrange it?
Beatriz Lopes: First week of October, I'll write to her.
# Insurance call | 2026-09-24 | Me, Jonas Keller
Jonas Keller: Your cover for goods in transit stops at fifty thousand. One full lorry is worth twice that.
Me: What would it cost to double it?
Jonas Keller: Around eighty euros a month more, with an excess of a thousand.
Me: Fine. And the burglary in the spring, is that settled?
Jonas Keller: They pay eleven thousand four hundred. It should be on your account by mid October.
Me: Good news. Send me the new policy and I'll read it over the weekend.
# Customer call Fjellsport | 2026-09-29 | Me, Ingrid Solheim, Lars Aune
Lars Aune: We sold every single one by August. Honestly we could have sold double.
Ingrid Solheim: That's lovely to hear. What would make it easier for next year?
Lars Aune: Delivery in March, not May. The season starts when the snow is gone from the roads.
Me: March is tight for us, but we could build your order first.
Lars Aune: Then I'd take sixty instead of thirty. But not in white, nobody in Tromsø wants a white bicycle.
Ingrid Solheim: Noted, what about the dark green?
Lars Aune: Green and the orange one. And please train two of my mechanics on the gear hub.
# Trial day with Rosa | 2026-10-06 | Me, Marek Dvorak, Rosa Benitez
Rosa Benitez: Thanks for showing me around. Your paint booth is too close to the welding, by the way.
Marek Dvorak: I've been saying that for years.
Rosa Benitez: At the yard we had a fire because of exactly that.
Me: What would you change first if you started here?
Rosa Benitez: The tool wall. People walk forty metres for a torque wrench.
Me: When could you begin?
Rosa Benitez: I have to give six weeks' notice, so the first of December.
# Budget round | 2026-10-08 | Me, Kofi Mensah, Nadia Farouk
Kofi Mensah: Marketing wants ninety thousand next year, that's up from seventy.
Nadia Farouk: Most of that is the fair in Cologne and the film.
Me: I'd cap it at eighty. The film can wait.
Kofi Mensah: The workshop needs a second welding robot. A hundred and forty, used.
Nadia Farouk: With the robot we'd catch up within a quarter, I did the sums twice.
Me: Then buy the robot and we lease it over four years.
Kofi Mensah: I'll ask the bank for terms.
# Website relaunch | 2026-10-13 | Me, Dylan Hughes, Aiko Mori
Dylan Hughes: People leave at the shipping page. Four out of ten never come back.
Aiko Mori: Because the postage only shows up at the very end.
Me: So show it on the first page.
Dylan Hughes: I'd also drop the chat window. Nobody has answered it since July.
Aiko Mori: And new photographs. The bikes look like they are in a garage, because they are.
Me: Who could take them?
Aiko Mori: My cousin does that for a living. He'd do it for the price of a used bike.
Dylan Hughes: We go live on the second of November then.
# Weekly catch-up | 2026-10-19 | Me, Marek Dvorak, Ingrid Solheim
Ingrid Solheim: Bergen has their bikes. Two had scratches, I gave them a discount.
Marek Dvorak: The welder is fine again, it was the water pump.
Me: Anything from the trade inspectors?
Marek Dvorak: They were here on Tuesday. We need a second exit from the paint booth before they come back in January.
Ingrid Solheim: I'm off from the ninth of November, by the way. My sister is getting married in Madeira.
Me: How long?
Ingrid Solheim: Ten days. Dylan looks after my shops.
# Battery recall | 2026-10-21 | Me, Nadia Farouk, Kofi Mensah
Nadia Farouk: Three customers reported that the battery gets hot while it charges.
Me: Hot like warm or hot like dangerous?
Nadia Farouk: One melted its plug. They are all from the batch that came in June.
Kofi Mensah: That's two hundred and twelve pieces, a hundred and sixty are already sold.
Me: We call all of them back. Today, not next week.
Nadia Farouk: I'll draft the letter, and the maker has to pay for new ones.
Kofi Mensah: They'll argue. I'd keep the melted one in the safe.
# Bank meeting | 2026-10-27 | Me, Kofi Mensah, Greta Blum
Greta Blum: We can finance the machine over four years at five point one percent.
Kofi Mensah: Our house bank in Leiden said four point eight.
Greta Blum: Then I'd have to ask for the building as security to go below that.
Me: The building isn't ours, we only rent.
Greta Blum: The stock would do as well. Give me the inventory list and I'll come back to you on Friday.
Me: Kofi sends it this afternoon.
# Accident follow-up | 2026-11-03 | Me, Beatriz Lopes, Marek Dvorak
Beatriz Lopes: Piet is out of hospital. The cut on his hand needed nine stitches.
Me: How did it happen?
Marek Dvorak: The guard on the band saw was off because it rattled. Somebody took it down in summer.
Beatriz Lopes: He can't lift anything for five weeks. I'd put him on the phones if he wants that.
Me: And nobody touches that saw until the guard is back.
Marek Dvorak: It's back already, I bolted it on myself.
# Cargo bike test ride | 2026-11-05 | Me, Aiko Mori, Nadia Farouk
Aiko Mori: With the thicker rod it goes straight, even with eighty kilos in the box.
Nadia Farouk: The brakes squeal though. The whole street looked at me.
Aiko Mori: New pads, organic ones. They cost four euros more a pair.
Me: Take them. When can we show it?
Aiko Mori: By the fair it will be ready, but the lights are still a prototype.
Nadia Farouk: I'd name it Otter. The children at the school gate called it that.
Me: Otter it is.
# Pricing the Otter | 2026-11-10 | Me, Dylan Hughes, Kofi Mensah
Kofi Mensah: It costs us two thousand one hundred to build, everything included.
Dylan Hughes: The Danish one sells at five and a half thousand. Ours is nicer.
Me: I don't want to be the expensive one in our first year.
Kofi Mensah: Below four we earn nothing after the dealer's share.
Me: Four thousand four hundred, and the rain cover comes for free.
Dylan Hughes: I can sell that.
# Data protection training | 2026-11-12 | Me, Beatriz Lopes, Samira Haddad
Samira Haddad: You still keep applications from people you turned down five years ago. That has to stop.
Beatriz Lopes: How long may we keep them?
Samira Haddad: Six months, unless they agree to more.
Me: And the cameras at the gate?
Samira Haddad: Three days, then it overwrites itself. And hang up a sign.
Beatriz Lopes: I'll delete the old folders this week.
# Christmas party | 2026-11-17 | Me, Beatriz Lopes, Dylan Hughes
Dylan Hughes: Last year's bowling was a disaster, half of them left at nine.
Beatriz Lopes: What about cooking together? There's a school near the station that takes forty people.
Me: Sounds good. What about those who don't eat meat?
Beatriz Lopes: The chef does a menu without it anyway. Fifty-five a head with drinks.
Dylan Hughes: The eighteenth of December, then. I'll make the playlist.
Me: Please don't.
# Call with the lawyer | 2026-11-19 | Me, Nadia Farouk, Henrik Falk
Henrik Falk: The battery maker denies everything. They say your charger was the cause.
Nadia Farouk: We have the lab report. The cells were wired wrongly.
Henrik Falk: Then I would give them until the tenth of December and go to court after that.
Me: What would that cost us?
Henrik Falk: About fifteen thousand if we lose. I don't think we lose.
Me: Do it.
# Weekly catch-up | 2026-11-23 | Me, Marek Dvorak, Ingrid Solheim
Ingrid Solheim: Madeira was wonderful, and it rained every single day.
Marek Dvorak: The robot comes on the fourteenth of December. It needs a stronger floor, the electrician says.
Me: That's in the old hall, we move out in January anyway!
Marek Dvorak: So it should go straight to Mill Lane. I'll ask them to store it.
Ingrid Solheim: Lars wants to come and see the Otter before he orders.
Me: He's welcome any time.
# School project | 2026-11-25 | Me, Aiko Mori, Pilar Navarro
Pilar Navarro: We'd like to borrow five bikes for the children who live too far to walk.
Aiko Mori: We have the old demo ones in the cellar. They need new chains.
Me: You can have them for good. It's better than them rusting.
Pilar Navarro: That's very generous. The parents' association would pay for helmets.
Aiko Mori: I can come on a Saturday and show the kids how to mend a puncture.
Pilar Navarro: They would love that.
# Robot installation | 2026-12-01 | Me, Marek Dvorak, Rosa Benitez
Rosa Benitez: First day and I already have a list.
Marek Dvorak: She moved the torque wrenches before nine o'clock.
Me: What does the robot need?
Rosa Benitez: Compressed air and three-phase power, and someone who can program it. I did a course in Bilbao.
Me: Then you're the one. How long until it runs?
Rosa Benitez: Two weeks if the cables are laid before it's delivered.
# Year-end numbers | 2026-12-08 | Me, Kofi Mensah, Nadia Farouk
Kofi Mensah: Turnover is at three point two million, eleven percent up.
Nadia Farouk: Without the battery business it would be a record year.
Kofi Mensah: What's left over is ninety thousand. Half of that is what the maker owes us.
Me: Can we pay everybody a bonus?
Kofi Mensah: Three hundred each, if Fjellsport pays its invoice before the holidays.
Me: I'll call Lars about it.
# Moving logistics | 2026-12-10 | Me, Beatriz Lopes, Wim de Vries
Wim de Vries: The network at the new place is ready, I tested every socket.
Beatriz Lopes: The movers come on the eleventh of January with three lorries.
Me: What about the keys?
Beatriz Lopes: We get them on the fourth. The landlord wants two months' deposit.
Wim de Vries: I'll unplug the servers on the Friday evening, so no mail that weekend.
Me: Tell everybody, twice.
# One-to-one with Dylan | 2026-12-14 | Me, Dylan Hughes
Dylan Hughes: Honestly, I'm a bit tired. Ingrid's shops on top of the fair were a lot.
Me: I saw that. What would help?
Dylan Hughes: Somebody for the newsletters. And I'd like to learn to film properly.
Me: Take the evening course, we pay for it.
Dylan Hughes: Thanks. There's one starting in February at the art school.
Me: And take the days between the years off.
# Fair rehearsal | 2026-12-16 | Me, Ingrid Solheim, Dylan Hughes
Ingrid Solheim: The banner says Cologne 2025. Somebody reused the old file.
Dylan Hughes: That was me. The new one arrives on Monday.
Me: Who speaks French if the people from Lyon come again?
Ingrid Solheim: Samira does. I could ask whether she'd join for a day.
Dylan Hughes: We should also have something to eat. Waffles, the smell pulls people in.
Me: I'll borrow my mother's iron.
`

/**
 * With the m flag, ^ matches at the start of every line, so a cut falls only where a line begins
 * with a hash and a space, and that marker is dropped. The text opens with a line break before its
 * first heading, so the first piece holds just that break. Without slice(1) the list would begin
 * with a meeting that has no title, no day and no turns. Nothing sorts the result: it is in order
 * of date because the text is, and a new meeting belongs at its place in time. A turn that began
 * with the marker would start another meeting.
 */
export const OFFICE_MEETINGS: TestMeeting[] = TRANSCRIPTS.split(/^# /m)
  .slice(1)
  .map(part => {
    // The first line of a piece is its heading and each line after it is one turn; the first
    // meeting, for example, gives a heading and nine turns. The trim matters because each piece
    // still ends with the line break before the next heading or the closing backtick. Without it
    // every meeting would get one more turn, with an empty speaker and no words. A blank line
    // inside a meeting is not trimmed and would become such a turn, so the text has to stay free
    // of them. A template literal holds plain \n even if the file is saved with Windows line ends.
    const [heading = '', ...lines] = part.trim().split('\n')
    // Only the first two parts of the heading are read; the list of names after the second bar is
    // there for the reader and has no effect on the data. The separator is a bar with a space on
    // both sides, so a title may hold a bar without spaces. Title and day together form the id:
    // "Weekly catch-up" occurs three times, and only the day keeps those ids apart. The day must
    // be written as year, month and day with leading zeros, since it is pasted unchecked before
    // T09:00:00Z. With no day, the date would be just that ending, which doesn't parse.
    const [title = '', day = ''] = heading.split(' | ')
    return {
      id: `${title} ${day}`,
      title,
      date: `${day}T09:00:00Z`,
      lines: lines.map(line => {
        // The speaker is whatever stands before the first colon followed by a space, so a name
        // can't contain that pair itself. A colon without a space after it, as in a time like
        // 9:30, doesn't cut the line. A line without the pair becomes a speaker as a whole, with
        // no words, and would then turn up among the people below. The speaker's default is there
        // for the type checker, since split with a text separator gives at least one piece. Names
        // are taken exactly as written, so each person needs the same spelling in every meeting.
        const [speaker = '', ...words] = line.split(': ')
        // Puts back the separators that the split took out of the speech itself. "Me: One thing:
        // call them" is split into "Me", "One thing" and "call them", and the join makes "One
        // thing: call them" of the last two. Taking just the second piece would silently lose the
        // rest of such a sentence. For a line with nothing after the speaker, the join of no
        // pieces gives an empty text, not undefined. The const assertion makes the result a
        // read-only pair of speaker and words, where a plain array literal could widen to a list
        // of any length.
        return [speaker, words.join(': ')] as const
      }),
    }
  })

/**
 * Goes through the turns of all meetings in order and keeps each speaker once. A Set keeps the
 * order of first insertion, so the names stand in the order in which people first speak, not by
 * alphabet, and a meeting added early in the text can shift them. Somebody who is only talked
 * about, or only named in a heading, is left out. "Me" is the label for the user's own turns and
 * is dropped by exact comparison after the Set. The same exact comparison means that two spellings
 * of one name would count as two people.
 */
export const OFFICE_PEOPLE = [
  ...new Set(OFFICE_MEETINGS.flatMap(({ lines }) => lines.map(([speaker]) => speaker))),
].filter(name => name !== 'Me')
