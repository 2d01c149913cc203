import time


def until(what):
    """Waits for what() to give something, and gives it."""
    end = time.time() + 20
    while time.time() < end:
        found = what()
        if found:
            return found
        time.sleep(0.01)
    raise TimeoutError
