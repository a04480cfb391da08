#include "ingestor/extractors/mail/contacts.h"
#include "ingestor/extractors/writing/transcript.h"
#include "support/sections.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using namespace vembra::ingestor::extractors::crm_comms;

TEST(Contacts, cards_say_how_to_reach_somebody)
{
    EXPECT_EQ(
        extract_vcard_ical(bytes_of("BEGIN:VCARD\r\nN:Lee;Ann;;;\r\nORG:Harbour;;Ropes\r\nitem1.EMAIL;TYPE=work:a@b\r\n"
                                    "EMAIL:c@d\r\nADR:;;1 Quay St;Port\\, "
                                    "Old;;;\r\nNOTE;ENCODING=QUOTED-PRINTABLE;CHARSET=iso-8859-7:=CA=\r\n=E1=0A;\r\n"
                                    "END:VCARD\r\nBEGIN:VCARD\r\nVERSION:3.0\r\nFN:\xce\r\n "
                                    "\xa9mega\r\nEND:VCARD\r\nBEGIN:VCARD\r\nFN:Cut off")),
        (Sections {{"Contacts 1–2",
            "Contact: Lee Ann\nOrg: Harbour /  / Ropes\nEmail: a@b, c@d\nAddress: 1 Quay St, Port, Old\nNotes: "
            "Κα\n;\n\nContact: Ωmega"}}));
}

TEST(Calendars, events_keep_their_own_times)
{
    EXPECT_EQ(
        extract_vcard_ical(bytes_of(
            "BEGIN:VCALENDAR\nBEGIN:VTIMEZONE\nBEGIN:STANDARD\nDTSTART:1970\nEND:STANDARD\nEND:VTIMEZONE\n"
            "BEGIN:VEVENT\nSUMMARY:Meet\\, greet\nDTSTART;TZID=\"Europe/Athens\":20240305T1000\nDTEND:20240305T1100\n"
            "BEGIN:VALARM\nDESCRIPTION:Ring\nEND:VALARM\nATTENDEE;CN=Ann:mailto:a@b\nATTENDEE:mailto:c@d\n"
            "DESCRIPTION:One\\nTwo\nEND:VEVENT\nBEGIN:VTODO\nDUE:2024\nEND:VTODO\nEND:VCALENDAR\n")),
        (Sections {{"Calendar Events 1–2",
            "Event: Meet, greet\nWhen: 2024-03-05 10:00 (Europe/Athens) -> 2024-03-05 11:00\nAttendees: Ann <a@b>, "
            "c@d\nDescription:\nOne\nTwo\n\n"
            "Task: (Untitled)\nDue: 2024"}}));
}

TEST(Calendars, whole_days_end_on_their_last_one)
{
    EXPECT_EQ(
        extract_vcard_ical(bytes_of("BEGIN:VCALENDAR\nBEGIN:VEVENT\nSUMMARY:Holiday\nDTSTART;VALUE=DATE:20240228\n"
                                    "DTEND;VALUE=DATE:20240301\nEND:VEVENT\nBEGIN:VEVENT\nSUMMARY:Fair\n"
                                    "DTSTART:20240305\nDTEND:20240306\nEND:VEVENT\nBEGIN:VEVENT\nSUMMARY:Move\n"
                                    "DTSTART:20240307\nDTEND:20240307\nEND:VEVENT\nEND:VCALENDAR\n"))[0]
            .text,
        "Event: Holiday\nWhen: 2024-02-28 -> 2024-02-29\n\nEvent: Fair\nWhen: 2024-03-05\n\n"
        "Event: Move\nWhen: 2024-03-07");
}

TEST(Transcripts, tell_who_said_what_and_when)
{
    struct Case {
        char const* file;
        char const* heading;
        char const* text;
    };
    constexpr Case CASES[] = {
        {"WEBVTT\n\nNOTE none\n\n1\n00:00:01.500 --> 00:00:03.000 align:start\n<v Ann>The boats\nare <i>here</i>\n\n"
         "00:00:03.000 --> 00:00:05.000\n<v Ann>are here and there\n\n00:00:09.000 --> 00:00:10.000\nBo: Good.\n",
            "Transcript 00:00:01–00:00:09", "[00:00:01] Ann: The boats are here and there\n[00:00:09] Bo: Good."},
        {"1\n00:01:00,000 --> 00:01:02,000\nSee http://x: there\n", "Transcript 00:01:00–00:01:00",
            "[00:01:00] See http://x: there"},
        {R"([{"speaker": "Ann", "text": "Hi", "start": 125.9}, {"text": " "}, {"sentences": ["Hello", {"text": "world"}, 3]}])",
            "Transcript 00:02:05–00:02:05", "[00:02:05] Ann: Hi\nHello world"},
        {R"({"title": "x", "utterances": [{"speakerName": "Bo", "content": "Yes", "start": true}]})",
            "Transcript Segment 1", "Bo: Yes"},
    };
    for (Case const& c : CASES)
        EXPECT_EQ(read_transcript(bytes_of(c.file)), (Sections {{c.heading, c.text}}));
    EXPECT_EQ(read_transcript(bytes_of(R"({"utterances": {}})")), Sections());
}
