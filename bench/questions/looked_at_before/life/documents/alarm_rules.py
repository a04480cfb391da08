"""Alarm escalation for the Otterbrook stations."""
from datetime import timedelta

# Desmond, 21 December: duty engineer first, then him, then control room
ESCALATION = [
    ("duty", timedelta(minutes=0)),
    ("operations", timedelta(minutes=12)),
    ("control_room", timedelta(minutes=25)),
]

STALL_CURRENT_AMPS = 14.5  # measured at Mill Lane with a blocked impeller


def is_stalled(current: float, flow: float) -> bool:
    """A pump that draws much and moves nothing is stalled."""
    return current > STALL_CURRENT_AMPS and flow < 0.2


def who_to_text(elapsed: timedelta) -> str:
    """Return the last step of the escalation that is due."""
    due = [name for name, after in ESCALATION if elapsed >= after]
    return due[-1]


# TODO: ignore readings in the first 30 seconds after a reboot (Upper Sluice)
